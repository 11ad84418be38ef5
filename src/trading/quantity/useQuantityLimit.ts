import { enqueueSnackbar } from 'notistack';
import { useRef } from 'react';
import { setting } from '../../model';
import { useUserSettings } from '../../shell/account/page';

/**
 * Answers whether the user may trade that many units. When not, a notice says so as soon as the typing pauses: one
 * for a burst of refused key strokes.
 */
export const useQuantityLimit = () => {
  const { data: settings } = useUserSettings();
  const maximum = setting(settings, 'max_quantity');
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);

  return (quantity: number, pause = 200): boolean => {
    if (maximum === null || quantity <= maximum) return true;
    clearTimeout(timer.current);
    timer.current = setTimeout(() => {
      const notice = `Quantity should be lower than Max Quantity ${maximum}`;
      enqueueSnackbar(notice, { variant: 'error' });
    }, pause);
    return false;
  };
};
