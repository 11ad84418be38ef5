import type { QueryClient } from '@tanstack/react-query';
import { feedIndexIds, feedVixId, type MarketTick, ohlcKey, readQuoteOfToday } from '../../marketdata';
import { isMarketOpen } from '../../marketdata/page';
import {
  BrokersAlias,
  hasExpired,
  type InstrumentId,
  type PositionsStoryRow,
  perPage,
  positionsStoryKey,
} from '../../model';
import { logError } from '../../shell/logging/page';
import { mayRulesAct } from '../engines/mayRulesAct';
import { readDiffRules } from '../engines/price/priceRecords';
import { refreshMtm } from '../mtm/computeBrokerMtm';
import { refreshPositionValues } from '../positionValue/computePositionValue';
import { handleBandRules } from './bandRolls';
import { widenDay } from './dayRange';
import { followPosition } from './followPositions';
import { handleLimitOrders } from './paperLimitOrders';
import { handlePriceDiff } from './priceDifference';
import { followPriceRules } from './priceRules';
import { updatePayoffWindow, updateSpotWindow } from './satelliteWindows';
import type { TickPage } from './tickPage';

/** Runs everything that depends on single prices, the positions first. The quote cache holds the prices already. */
export const followPrices = (ticks: readonly MarketTick[], page: TickPage): void => {
  const { cache, primary } = page;
  const { brokerName } = primary;
  const isXts = brokerName === BrokersAlias.XTS;
  const rows = cache.getQueryData(positionsStoryKey(primary.id))?.data ?? noRows;
  const positions = byInstrument(rows);
  const spotIds = new Set([...Object.values(feedIndexIds(brokerName)), feedVixId(brokerName)]);

  const differenceLegs = new Set(
    readDiffRules(cache).flatMap((rule) => [rule.ceInstrumentId, rule.peInstrumentId]),
  );

  const isOpen = isMarketOpen();
  const spotTicks: MarketTick[] = [];
  const differenceTicks: InstrumentId[] = [];
  let hasPositionMoved = false;
  for (const tick of ticks) {
    const { ExchangeInstrumentID: id, LastTradedPrice: price } = tick;
    const row = positions.get(id);
    if (row) {
      // The levels of a closed position are removed at any time, also while the market is closed.
      if ((isOpen && readQuoteOfToday(cache, id)) || row.netQuantity === 0) followRow(row, price, page);
      if (differenceLegs.has(id)) differenceTicks.push(id);
      hasPositionMoved = true;
    }
    if (spotIds.has(id)) spotTicks.push(tick);
    if (primary.isPaperTrade) handleLimitOrders(id, price, page);
  }

  // Rolls come after all stop losses of the moment, since a roll gives way to them.
  if (mayRulesAct()) {
    for (const tick of spotTicks) handleBandRules(tick, page);
    for (const id of differenceTicks) handlePriceDiff(id, page);
  }

  if (hasPositionMoved) refreshFiguresSoon(cache);
  if (!isXts || spotTicks.length > 0) updatePayoffWindow(cache, brokerName, rows);
  for (const tick of spotTicks) followDay(cache, tick);
  if (spotTicks.length > 0) {
    updateSpotWindow(cache, brokerName).catch((failure) =>
      logError('The spot window could not be updated', { failure: String(failure) }),
    );
  }
};

const noRows: readonly PositionsStoryRow[] = [];
const indexes = new WeakMap<readonly PositionsStoryRow[], Map<InstrumentId, PositionsStoryRow>>();

/** The rows of a story by their instrument; they change far less often than the prices. */
const byInstrument = (rows: readonly PositionsStoryRow[]): Map<InstrumentId, PositionsStoryRow> => {
  const known = indexes.get(rows);
  if (known) return known;
  // If an instrument has two rows, the first counts.
  const index = new Map(rows.toReversed().map((row) => [row.instrumentId, row]));
  indexes.set(rows, index);
  return index;
};

/** One position that cannot be followed must not leave the others without their stop losses. */
export const followRow = (row: PositionsStoryRow, price: number, page: TickPage): void => {
  // On the morning after its last day an option may still be listed as held.
  if (row.netQuantity !== 0 && hasExpired(row.tradingSymbol)) return;
  try {
    followPosition(row, price, page);
    followPriceRules(row, price, page);
  } catch (failure) {
    console.error('Error in the rules of a position:', failure);
    logError('The rules of a position failed', { position: row.tradingSymbol, failure: String(failure) });
  }
};

/** Keeps high and low of the day. */
const followDay = (cache: QueryClient, { ExchangeInstrumentID, LastTradedPrice }: MarketTick): void => {
  const key = ohlcKey(ExchangeInstrumentID);
  const record = cache.getQueryData(key);
  const wider = record && widenDay(record, LastTradedPrice);
  if (wider) cache.setQueryData(key, wider);
};

/** Renews the MTM of every account and the value of the positions. */
export const refreshFigures = (cache: QueryClient): void => {
  refreshMtm(cache);
  refreshPositionValues(cache);
};

const FIGURES_PAUSE = 50;
/** Prices come every 100 ms. */
const NEXT_PRICES = 120;

/** When the figures were renewed last, and the timer that renews them if no more prices come. */
const renewalOn = perPage((): { last: number; planned?: ReturnType<typeof setTimeout> } => ({
  last: Number.NEGATIVE_INFINITY,
}));

/**
 * Renews the figures at once, but at most once in `FIGURES_PAUSE`. Figures that have to wait are drawn with the next
 * prices, if any come: a frame of their own would lay out the whole page once more.
 */
const refreshFiguresSoon = (cache: QueryClient): void => {
  const renewal = renewalOn(cache);
  const renew = () => {
    clearTimeout(renewal.planned);
    renewal.planned = undefined;
    renewal.last = performance.now();
    refreshFigures(cache);
  };
  if (performance.now() - renewal.last >= FIGURES_PAUSE) renew();
  else renewal.planned ??= setTimeout(renew, NEXT_PRICES);
};
