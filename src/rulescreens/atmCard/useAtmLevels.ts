import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import type { LimitKind } from '../../rules';
import {
  changeAtmLevel,
  clearAtmLevel,
  readAtmLevel,
  tellPriceMissing,
  useAtmPremiumNow,
} from '../../rules/page';
import type { LevelActions } from '../mtmCard/LevelField';

const refusals = {
  SL: 'SL should be greater than current ATM',
  Target: 'Target should be less then current ATM',
};

/** The actions that change the stop loss and the target on the ATM straddle premium. */
export const useAtmLevels = () => {
  const cache = useQueryClient();
  const premiumNow = useAtmPremiumNow();
  const anchors = () => ({ slAnchorAtm: premiumNow(), lowestAtmSeen: premiumNow() });
  const isTrailing = () => readAtmLevel(cache, 'SL')?.trailing === true;

  const saveLevel: LevelActions['saveLevel'] = (kind, value) => {
    if (value === '') {
      clearAtmLevel(cache, kind);
      return 'saved';
    }
    const premium = premiumNow();
    if (!premium) {
      tellPriceMissing('ATM');
      return 'refused';
    }
    const level = Number.parseFloat(value);
    if (!(kind === 'SL' ? level >= premium : level <= premium)) {
      enqueueSnackbar(refusals[kind], { variant: 'error' });
      return 'refused';
    }
    changeAtmLevel(cache, kind, {
      value,
      ...(kind === 'SL' ? { ...anchors(), trailing: isTrailing() } : { isManual: true }),
    });
    return 'saved';
  };
  return {
    saveLevel,
    chooseCode: (kind: LimitKind, qty: string) => changeAtmLevel(cache, kind, { isManual: true, qty }),
    toggleTrailing: () => changeAtmLevel(cache, 'SL', { trailing: !isTrailing(), ...anchors() }),
  };
};
