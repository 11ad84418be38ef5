import type { OrderLeg } from '../../execution';
import type { ModifyOrderRequest, OrderId } from '../../gateway';
import type { OptionType } from '../../model';
import { isOpen, type ReportedOrder, wasTakenBack } from '../../orderupdates/page';

/** A paper order has no id yet while the account service has not answered. */
export const canModify = ({ id, type, state }: ReportedOrder): boolean =>
  id !== '' && /^(l|lmt|limit)$/i.test(type) && state === 'open';

export const canCancel = (order: ReportedOrder): boolean => order.id !== '' && isOpen(order);

export const canRetry = (order: ReportedOrder): boolean => wasTakenBack(order) && order.unfilled > 0;

/** What is left of the order; nothing when its side or its option is not known. */
export const legOf = ({ tradingSymbol, side, unfilled }: ReportedOrder): OrderLeg | undefined => {
  const [, type, strike] = /^\S+ \d{2}[A-Z]{3}\d{4} (CE|PE) (\d+(?:\.\d+)?)$/.exec(tradingSymbol) ?? [];
  if (!type || !side) return undefined;
  return {
    tradingSymbol,
    strikePrice: Number(strike),
    derivativeType: type as OptionType,
    netQuantity: unfilled,
    action: side,
  };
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
