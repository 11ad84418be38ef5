import { copiesItsFills } from '../../execution';
import { type BrokerAccount, readOrderTag } from '../../model';
import type { ReportedOrder } from './format';

/**
 * Whether the primary's order concerns the family accounts: one from outside the program, a stop-loss order, which
 * stands at the primary alone, or any order where the user has them copied from here.
 */
export const isForFamily = (order: ReportedOrder, primary: BrokerAccount): boolean => {
  const { isOwn, isStopLoss } = readOrderTag(order.tag);
  return !isOwn || isStopLoss || copiesItsFills(primary);
};
