import type { OrderLeg } from '../../execution';
import {
  atStrike,
  DEFAULT_TICK_SIZE,
  InstrumentIntervals,
  isValidValue,
  type PositionsStoryRow,
  setting,
  type UserSettings,
} from '../../model';
import type { SlTargetQtyCode, SlTargetRecord } from '../../orderupdates';
import { blankSlTarget, type SlTargetKind } from '../../orderupdates/page';
import { type QuantitySizes, quantityOf, readQtyCode, strikesAway } from '../quantityCode';
import { wholeSteps } from '../trailingSteps';

export const LEVEL_WORDS = { sl: 'SL', target: 'TARGET' } as const;

/** What the trader calls the stop loss or target of a position. */
export const levelName = (
  kind: SlTargetKind,
  { tradingSymbol }: Pick<PositionsStoryRow, 'tradingSymbol'>,
): string => `${LEVEL_WORDS[kind]} of ${tradingSymbol}`;

const isSold = ({ netQuantity }: Pick<PositionsStoryRow, 'netQuantity'>): boolean => netQuantity < 0;

/** The level that the price has reached or passed. When it has passed both, it is the stop loss. */
export const reachedLevel = (
  row: Pick<PositionsStoryRow, 'netQuantity'>,
  records: Partial<Record<SlTargetKind, SlTargetRecord>>,
  price: number,
): SlTargetKind | undefined => {
  const isReached = (kind: SlTargetKind): boolean => {
    const value = records[kind]?.value;
    if (!isValidValue(value)) return false;
    const liesAbove = isSold(row) === (kind === 'sl');
    return liesAbove ? price >= Number(value) : price <= Number(value);
  };
  return isReached('sl') ? 'sl' : isReached('target') ? 'target' : undefined;
};

/** The level that the settings give a position or its rest, measured from the price; blank where they give none. */
export const rearmedRecord = (
  kind: SlTargetKind,
  row: Pick<PositionsStoryRow, 'netQuantity'>,
  price: number,
  settings: UserSettings,
): SlTargetRecord => {
  const isStopLoss = kind === 'sl';
  const distance = Math.abs(setting(settings, isStopLoss ? 'predefined_sl' : 'predefined_target') ?? 0);
  if (!distance) return blankSlTarget;
  const isPercentage = setting(settings, isStopLoss ? 'sl_type' : 'target_type') === 'Percentage';
  // A distance below one tick may be rounded away: a cheap option's level would lie on its price, and act at once. At the
  // lowest price it lies a paisa above 0, from where it can trail.
  const least = Math.min(DEFAULT_TICK_SIZE, price - 0.01);
  const points = isPercentage ? Math.max((price * distance) / 100, least) : distance;
  const level = (price + (isSold(row) === isStopLoss ? points : -points)).toFixed(2);
  const value = Number(level) > 0 ? level : null;
  return {
    value,
    trailing: isStopLoss && value !== null && setting(settings, 'is_trailing'),
    isManual: true,
    qty: setting(settings, isStopLoss ? 'sl_quantity' : 'target_quantity'),
  };
};

export interface LevelDecision {
  /** In the order in which they go out. */
  orders: OrderLeg[];
  /** The new records of the levels that change. */
  records: Partial<Record<SlTargetKind, SlTargetRecord>>;
  quantity: number;
}

/** The strike that a code such as "1 Away2" moves a position to. */
const movedStrike = (row: PositionsStoryRow, action: string): number | undefined => {
  const strikes = strikesAway(action);
  if (strikes === undefined) return undefined;
  const points = strikes * (InstrumentIntervals[row.instrument] ?? 0);
  return Number(row.strikePrice) + (row.derivativeType === 'CE' ? points : -points);
};

/** What happens when the price has reached a level of a position. */
export const decideLevel = (
  kind: SlTargetKind,
  code: SlTargetQtyCode | null | undefined,
  row: PositionsStoryRow,
  price: number,
  settings: UserSettings,
  sizes: QuantitySizes,
): LevelDecision => {
  const { action } = readQtyCode(code);
  const size = Math.abs(row.netQuantity);
  const quantity = quantityOf(code, size, sizes);
  const [closing, opening] = isSold(row) ? (['BUY', 'SELL'] as const) : (['SELL', 'BUY'] as const);
  const orderAt = (action: OrderLeg['action'], strike: number): OrderLeg => ({
    tradingSymbol: atStrike(row.tradingSymbol, strike),
    action,
    netQuantity: quantity,
    isExit: action === closing,
  });

  const strike = Number(row.strikePrice);
  const newStrike = movedStrike(row, action);
  const orders = [orderAt(action === 'A' ? opening : closing, strike)];
  if (newStrike !== undefined) orders.push(orderAt(opening, newStrike));

  const isClosed = action !== 'A' && quantity === size;
  return {
    orders,
    records: isClosed
      ? { sl: blankSlTarget, target: blankSlTarget }
      : { [kind]: rearmedRecord(kind, row, price, settings) },
    quantity,
  };
};

/**
 * The record of a trailing stop loss after a new price; nothing when the price does not change it. The stop loss
 * follows the price only to new extremes, in whole steps from the anchor.
 */
export const trailStopLoss = (
  record: SlTargetRecord,
  row: PositionsStoryRow,
  price: number,
  settings: UserSettings,
): SlTargetRecord | undefined => {
  const [extremeName, otherName] = isSold(row)
    ? (['lowestPriceSeen', 'highestPriceSeen'] as const)
    : (['highestPriceSeen', 'lowestPriceSeen'] as const);
  const direction = isSold(row) ? -1 : 1;
  const extreme = record[extremeName] ?? price;
  const anchor = record.slAnchorPrice ?? extreme;
  const next = (changes: SlTargetRecord): SlTargetRecord => {
    const { [otherName]: _, ...kept } = record;
    return { ...kept, slAnchorPrice: anchor, [extremeName]: extreme, ...changes };
  };

  const isNewExtreme = (price - extreme) * direction > 0;
  if (!isNewExtreme) {
    const hasBegun = isValidValue(record.slAnchorPrice) && isValidValue(record[extremeName]);
    return hasBegun ? undefined : next({});
  }
  const stopLoss = Number.parseFloat(String(record.value));
  if (Number.isNaN(stopLoss)) return undefined;
  const start = setting(settings, 'trail_sl_start_point');
  const steps = wholeSteps((price - anchor) * direction, start) * direction;
  return next({
    value: (stopLoss + steps * setting(settings, 'trail_sl_amount')).toFixed(2),
    slAnchorPrice: Number((anchor + steps * start).toFixed(2)),
    [extremeName]: price,
  });
};
