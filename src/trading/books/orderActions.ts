import type { OrderLeg } from '../../execution';
import type { ModifyOrderRequest, OrderId } from '../../gateway';
import { isOpen, type ReportedOrder, wasTakenBack } from '../../orderupdates/page';

/** A paper order has no id yet while the account service has not answered. */
export const canModify = ({ id, type, state }: ReportedOrder): boolean =>
  id !== '' && /^(l|lmt|limit)$/i.test(type) && state === 'open';

export const canCancel = (order: ReportedOrder): boolean => order.id !== '' && isOpen(order);

/** A stop order would go out at once, without waiting for its stop price. */
export const canRetry = (order: ReportedOrder): boolean =>
  wasTakenBack(order) && order.unfilled > 0 && !order.stopPrice;

/** The unfilled rest of an order as a new order; nothing when its side or its option is not known. */
export const legOf = ({ tradingSymbol, side, unfilled }: ReportedOrder): OrderLeg | undefined => {
  const isOption = /^\S+ \d{2}[A-Z]{3}\d{4} (CE|PE) \d+(\.\d+)?$/.test(tradingSymbol);
  return isOption && side ? { tradingSymbol, netQuantity: unfilled, action: side } : undefined;
};

/** Long ids stay text: as a number they would be rounded, and another order could be changed. */
export const orderIdOf = (id: string): OrderId =>
  id.length <= 15 && String(Number(id)) === id ? Number(id) : id;

/** What the dialog asks for: the whole order at another price or type. */
export type OrderChange = Pick<ModifyOrderRequest, 'modifiedOrderType' | 'modifiedLimitPrice'>;

export const changeTo = (orderType: string, limitPrice: string): OrderChange => ({
  modifiedOrderType: orderType,
  modifiedLimitPrice: orderType === 'LIMIT' ? Number(limitPrice) : 0,
});

/** What is wrong with a change, in words for the user. */
export const faultIn = ({ modifiedOrderType, modifiedLimitPrice }: OrderChange): string | undefined => {
  if (!modifiedOrderType) return 'Please select order type';
  if (modifiedOrderType === 'LIMIT' && !(modifiedLimitPrice > 0)) return 'Please enter limit price';
};
