import { enqueueSnackbar } from 'notistack';

/** Whether a quantity is none. Rounded to whole lots it would become one; a notice says that nothing is ordered. */
export const isRefusedQuantity = (quantity: number): boolean => {
  if (quantity > 0) return false;
  enqueueSnackbar('Nothing is ordered: the quantity was 0', { variant: 'error' });
  return true;
};
