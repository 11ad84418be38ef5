import { findNearestMultiple } from '../../model';
import type { SelectedContract } from '../../rules/page';

/**
 * The row as the form rounds it after a pause. A quick trader is faster than that, and a hedge that is sized from an
 * odd quantity does not match its legs.
 */
export const inWholeLots = <Row extends { quantity: number }>(
  { cache, lotSize }: SelectedContract,
  row: Row,
): Row => ({
  ...row,
  quantity: findNearestMultiple(cache, row.quantity, lotSize) || row.quantity,
});
