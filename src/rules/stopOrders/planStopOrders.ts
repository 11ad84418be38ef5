import { isStopPassed, isTooLarge } from '../../execution/page';
import { closingSide } from '../../execution/underway';
import {
  DEFAULT_TICK_SIZE,
  type PositionsStoryRow,
  readOrderTag,
  type Side,
  type StopLossCode,
  withStopLossTag,
} from '../../model';
import type { SlTargetRecord } from '../../orderupdates';
import type { ReportedOrder } from '../../orderupdates/page';
import { type QuantitySizes, quantityOf, readQtyCode, strikesAway } from '../quantityCode';

/** The terms of a stop order. Its stop price is also its limit. */
export interface StopOrderTerms {
  quantity: number;
  stopPrice: number;
  tag: string;
}

export type StopOrderStep =
  | { cancel: ReportedOrder }
  | ({ modify: ReportedOrder } & StopOrderTerms)
  | ({ place: Side } & StopOrderTerms);

interface StopOrderSizes extends QuantitySizes {
  /** Largest quantity of one order. */
  freezeQuantity: number;
  /** Units that resting exits have yet to close, which the position here lacks. A share is one of both together. */
  resting: number;
  /** The option's last price; 0 while there is none. */
  lastPrice: number;
}

const toTick = (price: number): number =>
  Number((Math.round(price / DEFAULT_TICK_SIZE) * DEFAULT_TICK_SIZE).toFixed(2));

const stopLossCode = (action: string): StopLossCode => {
  const strikes = strikesAway(action);
  if (strikes === undefined) return 'SL';
  return `SL${strikes > 0 ? 'A' : 'C'}${Math.abs(strikes)}` as StopLossCode;
};

export const isOwnStopLoss = ({ tag }: ReportedOrder): boolean => {
  const { isOwn, isStopLoss } = readOrderTag(tag);
  return isOwn && isStopLoss;
};

const hasCode = ({ tag }: ReportedOrder, code: StopLossCode): boolean => tag.split(/\s+/)[1] === code;

/**
 * The steps that bring a position's open stop orders at the broker in line with its stop loss. Together the orders get
 * the size that the record asks for, its price, and the code of what follows when they fill. A new start of the program
 * knows no stop losses: until one is set or cleared, the orders of an open position stand as they are.
 */
export const planStopOrders = (
  { netQuantity }: PositionsStoryRow,
  record: SlTargetRecord | undefined,
  orders: readonly ReportedOrder[],
  sizes: StopOrderSizes,
): StopOrderStep[] => {
  const size = Math.abs(netQuantity);
  const side = closingSide({ netQuantity });
  if (size > 0 && record?.value === undefined) {
    // These orders are left from before the position changed its side.
    const stale = orders.filter((order) => order.side !== side && isOwnStopLoss(order));
    return stale.map((order) => ({ cancel: order }));
  }
  const { action } = readQtyCode(record?.qty);
  const stopPrice = toTick(Number(record?.value) || 0);
  if (size === 0 || stopPrice === 0 || action === 'A') return orders.map((order) => ({ cancel: order }));
  // A position smaller than a lot means that the lot size is not that of its contract.
  if (!sizes.lotSize || sizes.lotSize > size || isTooLarge(size, sizes.freezeQuantity)) return [];

  const closing = orders.filter((order) => order.side === side);
  const wrong = orders.filter((order) => order.side !== side).map((order) => ({ cancel: order }));
  const standing = closing.reduce((sum, { unfilled }) => sum + unfilled, 0);
  // While an order fills, the orders keep their size: a share of the rest would come on top of what was asked.
  const isFilling = closing.some(({ quantity, unfilled }) => unfilled < quantity);
  const asked = isFilling ? standing : quantityOf(record?.qty, size + sizes.resting, sizes);
  const wanted = Math.min(asked, size);

  const code = stopLossCode(action);
  if (closing.length === 0) {
    return [...wrong, { place: side, quantity: wanted, stopPrice, tag: withStopLossTag(undefined, code) }];
  }
  if (standing === wanted) return [...wrong, ...reprice(closing, stopPrice, code, sizes.lastPrice)];
  const steps =
    standing > wanted
      ? shrink(closing, standing - wanted, code)
      : grow(closing, wanted - standing, code, { side, freezeQuantity: sizes.freezeQuantity });
  const untouched = closing.filter(
    (order) => !hasCode(order, code) && !steps.some((step) => orderIn(step) === order),
  );
  return [...wrong, ...steps, ...untouched.map((order) => changed(order, code))];
};

const orderIn = (step: StopOrderStep): ReportedOrder | undefined =>
  'cancel' in step ? step.cancel : 'modify' in step ? step.modify : undefined;

/** Gives an order the code, and changes its quantity and stop price only where they are named. */
const changed = (
  order: ReportedOrder,
  code: StopLossCode,
  { quantity = order.quantity, stopPrice = order.stopPrice }: Partial<StopOrderTerms> = {},
): StopOrderStep => ({ modify: order, quantity, stopPrice, tag: withStopLossTag(order.tag, code) });

/**
 * Gives the orders the new stop price. If the price has leapt over an order's old stop price, the order rests, and
 * would fill at once at a new one. So it is withdrawn, and a later run places the next one.
 */
const reprice = (
  orders: ReportedOrder[],
  stopPrice: number,
  code: StopLossCode,
  lastPrice: number,
): StopOrderStep[] => {
  const isCodeRight = orders.every((order) => hasCode(order, code));
  const isPriceRight = (order: ReportedOrder) => Math.abs(order.stopPrice - stopPrice) <= 0.01;
  const isPassed = ({ side = 'BUY', stopPrice }: ReportedOrder) =>
    isStopPassed({ side, stopPrice }, lastPrice);
  return orders
    .filter((order) => !isCodeRight || !isPriceRight(order))
    .map((order) =>
      !isPriceRight(order) && isPassed(order) ? { cancel: order } : changed(order, code, { stopPrice }),
    );
};

/** Cancels the smallest orders first, and makes the first one smaller that is larger than what is still too much. */
const shrink = (orders: ReportedOrder[], surplus: number, code: StopLossCode): StopOrderStep[] => {
  const steps: StopOrderStep[] = [];
  let left = surplus;
  for (const order of orders.toSorted((one, other) => one.unfilled - other.unfilled)) {
    if (left === 0) break;
    const isWhole = order.unfilled <= left;
    steps.push(isWhole ? { cancel: order } : changed(order, code, { quantity: order.quantity - left }));
    left -= Math.min(order.unfilled, left);
  }
  return steps;
};

/** Enlarges the largest orders first, and places new ones for what these cannot take. The stop price stays. */
const grow = (
  orders: ReportedOrder[],
  missing: number,
  code: StopLossCode,
  { side, freezeQuantity }: { side: Side; freezeQuantity: number },
): StopOrderStep[] => {
  const steps: StopOrderStep[] = [];
  let left = missing;
  for (const order of orders.toSorted((one, other) => other.quantity - one.quantity)) {
    const room = Math.min(freezeQuantity - order.quantity, left);
    if (room <= 0) continue;
    steps.push(changed(order, code, { quantity: order.quantity + room }));
    left -= room;
  }
  const { stopPrice } = orders[0]!;
  for (; left > 0; left -= freezeQuantity) {
    const quantity = Math.min(freezeQuantity, left);
    steps.push({ place: side, quantity, stopPrice, tag: withStopLossTag(undefined, code) });
  }
  return steps;
};
