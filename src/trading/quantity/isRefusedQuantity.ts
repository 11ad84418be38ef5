import { enqueueSnackbar } from 'notistack';

/** Whether a quantity is not above 0; a notice says so. Rounded to whole lots, it would become one lot. */
export const isRefusedQuantity = (quantity: number): boolean => {
  if (quantity > 0) return false;
  enqueueSnackbar('Nothing is ordered: the quantity was 0', { variant: 'error' });
  return true;
};
