import type { OrderLeg } from '../../execution';
import type { ModifyOrderRequest, OrderId } from '../../gateway';
import type { OptionType, TradingSymbol } from '../../model';
import type { BrokerValue, NormalizedOrder } from '../../orderupdates';

/** What can be done with an order, by the words of all brokers for its state. */
const changeable = [
  'pendingnew',
  'new',
  'replaced',
  'modified',
  'pending',
  'open',
  'open pending',
  'trigger_pending',
];
const cancellable = [...changeable, 'partiallyfilled', 'pendingreplace'];
const endedUnfilled = ['rejected', 'cancelled', 'reject', 'cancel', 'canceled'];
const limitTypes = ['limit', 'l', 'lmt'];

const isAmong = (value: BrokerValue | undefined, words: string[]): boolean =>
  words.includes(String(value).toLowerCase());

/** A paper order has no id yet while the account service has not answered. */
const hasId = ({ AppOrderID }: NormalizedOrder): boolean => AppOrderID !== undefined;

export const canModify = (order: NormalizedOrder): boolean =>
  hasId(order) && isAmong(order.OrderType, limitTypes) && isAmong(order.OrderStatus, changeable);

export const canCancel = (order: NormalizedOrder): boolean =>
  hasId(order) && isAmong(order.OrderStatus, cancellable);

export const canRetry = (order: NormalizedOrder): boolean =>
  isAmong(order.OrderStatus, endedUnfilled) && retryQuantity(order) > 0;

/** What is sent again: never more than was left unfilled, though some brokers report 0 as open once an order ends. */
export const retryQuantity = (order: NormalizedOrder): number => {
  const ordered = Number(order.OrderQuantity) || 0;
  const open = Number(order.LeavesQuantity) || ordered;
  const filled = Number(order.FilledQuantity) || 0;
  return filled > 0 ? Math.min(open, ordered - filled) : open;
};

const sides: Partial<Record<string, OrderLeg['action']>> = { B: 'BUY', BUY: 'BUY', S: 'SELL', SELL: 'SELL' };

/** The order once more; nothing when its side or its option is not known. */
export const legOf = (order: NormalizedOrder, tradingSymbol: TradingSymbol): OrderLeg | undefined => {
  const action = sides[String(order.OrderSide).toUpperCase()];
  const [, type, strike] = /^\S+ \d{2}[A-Z]{3}\d{4} (CE|PE) (\d+(?:\.\d+)?)$/.exec(tradingSymbol) ?? [];
  if (!action || !type) return undefined;
  return {
    tradingSymbol,
    strikePrice: Number(strike),
    derivativeType: type as OptionType,
    netQuantity: retryQuantity(order),
    action,
  };
};

/** The order type as the dialog offers it. */
export const editedType = ({ OrderType = 'LIMIT' }: NormalizedOrder): string =>
  isAmong(OrderType, limitTypes) ? 'LIMIT' : String(OrderType).toUpperCase();

/** Long ids stay text: as a number they would be rounded, and another order could be changed. */
const orderIdOf = (id: BrokerValue = ''): OrderId => {
  const text = String(id);
  return text.length <= 15 && String(Number(text)) === text ? Number(text) : text;
};

const textOf = (value: BrokerValue | undefined): string | undefined => value?.toString();

/** The whole order at another price or type. */
export const modifyRequestOf = (
  order: NormalizedOrder,
  orderType: string,
  limitPrice: string,
): ModifyOrderRequest => ({
  appOrderID: orderIdOf(order.AppOrderID),
  modifiedProductType: textOf(order.ProductType) ?? '',
  modifiedOrderType: orderType,
  modifiedLimitPrice: orderType === 'LIMIT' ? Number(limitPrice) : 0,
  modifiedOrderQuantity: Number(order.OrderQuantity),
  modifiedDisclosedQuantity: Number(order.OrderDisclosedQuantity) || 0,
  modifiedTimeInForce: textOf(order.TimeInForce) ?? '',
  orderUniqueIdentifier: textOf(order.orderUniqueIdentifier),
  modifiedStopPrice: 0,
  instrument_token: order.instrument_token,
  tradingSymbol: textOf(order.TradingSymbol),
  transactionType: textOf(order.OrderSide),
  exchangeSegment: textOf(order.ExchangeSegment ?? order.exchangeSegment),
});

/** What is wrong with a change, in words for the user. */
export const faultIn = ({
  modifiedOrderType,
  modifiedLimitPrice,
}: ModifyOrderRequest): string | undefined => {
  if (!modifiedOrderType) return 'Please select order type';
  if (modifiedOrderType === 'LIMIT' && !(modifiedLimitPrice > 0)) return 'Please enter limit price';
};
