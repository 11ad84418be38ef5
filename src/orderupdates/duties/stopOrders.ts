import { setting, userSettingsKey } from '../../app';
import { orderBookKey } from '../../execution';
import { findNearestMultiple, getInstrumentDetails, indexContractExpirationsKey } from '../../model';
import { type SlTargetRecord, slTargetKey } from '../../rules';
import { positionsStoryKey } from '../keys';
import type { PositionsStoryRow } from '../records';
import type { StopLossOrder } from '../stopLossOrder';
import { changeOrder, type OrderDesk, readOrders, withdrawOrder } from './changes';
import type { ReportedOrder } from './format';

export type StopOrderStep =
  | { cancel: ReportedOrder }
  | { resize: ReportedOrder; quantity: number }
  /** One more order like `like`. */
  | { place: number; like: ReportedOrder };

export interface StopOrderSizes {
  /** Largest quantity of one order. */
  freezeQuantity: number;
  /** What the user trades by default. */
  orderQuantity: number;
  toWholeLots(quantity: number): number;
}

const shares: Record<string, number> = { '1': 1, '9/10': 0.9, '3/4': 0.75, '1/2': 0.5, '1/4': 0.25 };

/** How much of a position its stop loss closes: in whole lots, and never more than there is. */
const quantityToClose = (size: number, code: SlTargetRecord['qty'], sizes: StopOrderSizes): number => {
  const [fraction = '1', action = 'E'] = (code || '1 E').split(' ');
  const share = shares[fraction];
  const units = fraction === 'M' ? sizes.orderQuantity : Math.abs(Number(fraction)) || 0;
  const wished = Math.min(share === undefined ? units : size * share, size);
  return action === 'A' || !wished ? 0 : Math.min(sizes.toWholeLots(wished), size);
};

/**
 * What makes the open stop-loss orders of one position as large together as its record asks. They keep their price.
 * While one of them is being filled, the position is on its way out, and all stay as they are.
 */
export const planStopOrders = (
  { netQuantity }: Pick<PositionsStoryRow, 'netQuantity'>,
  record: SlTargetRecord | undefined,
  orders: readonly ReportedOrder[],
  sizes: StopOrderSizes,
): StopOrderStep[] => {
  if (orders.some(({ state }) => state === 'partlyFilled')) return [];
  const closingSide = netQuantity > 0 ? 'SELL' : 'BUY';
  const closing = orders.filter(({ side }) => side === closingSide);
  const wrong = orders.filter(({ side }) => side !== closingSide).map((order) => ({ cancel: order }));
  const target = Number(record?.value) ? quantityToClose(Math.abs(netQuantity), record?.qty, sizes) : 0;
  const present = closing.reduce((sum, { quantity }) => sum + quantity, 0);
  const steps = present > target ? shrink(closing, present - target) : grow(closing, target - present, sizes);
  return [...wrong, ...steps];
};

/** The smallest orders go first; the first one that is larger than what is too much gives the rest. */
const shrink = (orders: ReportedOrder[], surplus: number): StopOrderStep[] => {
  const steps: StopOrderStep[] = [];
  let left = surplus;
  for (const order of orders.toSorted((one, other) => one.quantity - other.quantity)) {
    if (left === 0) break;
    const isWhole = order.quantity <= left;
    steps.push(isWhole ? { cancel: order } : { resize: order, quantity: order.quantity - left });
    left -= Math.min(order.quantity, left);
  }
  return steps;
};

/** The largest orders are filled up first; what no order can take becomes new ones. */
const grow = (
  orders: ReportedOrder[],
  missing: number,
  { freezeQuantity }: StopOrderSizes,
): StopOrderStep[] => {
  const [like] = orders;
  if (!like) return [];
  const steps: StopOrderStep[] = [];
  let left = missing;
  for (const order of orders.toSorted((one, other) => other.quantity - one.quantity)) {
    const room = Math.min(freezeQuantity - order.quantity, left);
    if (room <= 0) continue;
    steps.push({ resize: order, quantity: order.quantity + room });
    left -= room;
  }
  for (; left > 0; left -= freezeQuantity) steps.push({ place: Math.min(freezeQuantity, left), like });
  return steps;
};

/** For contracts that do not say how much one order may hold. */
const USUAL_FREEZE_QUANTITY = 1800;

/** Keeps the stop-loss orders that stand at the broker as large as the positions and their records ask. */
export const syncStopOrderQuantities = (
  desk: OrderDesk,
  orderQuantity: number,
  place: (order: StopLossOrder) => void,
): void => {
  const { cache, account, format } = desk;
  if (!setting(cache.getQueryData(userSettingsKey), 'sl_broker')) return;
  const stopOrders = readOrders(format, cache.getQueryData(orderBookKey(account.id))?.data).filter(
    ({ stopPrice, state }) => stopPrice > 0 && (state === 'open' || state === 'partlyFilled'),
  );
  for (const position of cache.getQueryData(positionsStoryKey(account.id))?.data ?? []) {
    const orders = stopOrders.filter(({ instrumentId }) => instrumentId === position.instrumentId);
    if (orders.length === 0) continue;
    const contracts = cache.getQueryData(indexContractExpirationsKey);
    const { LotSize, FreezeQty } = getInstrumentDetails(contracts, position.instrument, position.expiry);
    const record = cache.getQueryData(slTargetKey('sl', position.instrumentId))?.data;
    const steps = planStopOrders(position, record, orders, {
      freezeQuantity: FreezeQty || USUAL_FREEZE_QUANTITY,
      orderQuantity,
      toWholeLots: (quantity) => findNearestMultiple(cache, quantity, LotSize),
    });
    for (const step of steps) carryOut(step, desk, place);
  }
};

const carryOut = (step: StopOrderStep, desk: OrderDesk, place: (order: StopLossOrder) => void): void => {
  if ('cancel' in step) {
    withdrawOrder(desk, step.cancel);
  } else if ('resize' in step) {
    const { stopPrice } = step.resize;
    const prices = { modifiedLimitPrice: stopPrice, modifiedStopPrice: stopPrice };
    changeOrder(desk, step.resize, { ...prices, modifiedOrderQuantity: step.quantity });
  } else {
    const { tradingSymbol, stopPrice, side, tag } = step.like;
    place({ tradingSymbol, stopPrice, orderSide: side, qty: step.place, OrderUniqueIdentifier: tag });
  }
};
