import { findNearestMultiple } from '../../model';
import type { SelectedContract } from '../../rules/page';

/**
 * The row with its quantity in whole lots. The form itself rounds only after a pause, and a quick trader is faster than
 * that. A hedge that is sized from an odd quantity does not match its legs.
 */
export const inWholeLots = <Row extends { quantity: number }>(
  { cache, lotSize }: SelectedContract,
  row: Row,
): Row => ({
  ...row,
  quantity: findNearestMultiple(cache, row.quantity, lotSize) || row.quantity,
});
