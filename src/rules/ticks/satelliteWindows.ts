import type { QueryClient } from '@tanstack/react-query';
import { atmValuesKey, feedIndexIds, ohlcKey, quoteKey } from '../../marketdata';
import {
  type BrokersAlias,
  hasExpired,
  type IndexMetricsSample,
  type InstrumentId,
  indexMetricsHistoryKey,
  METRICS_SYMBOLS,
  type PositionsStoryRow,
  perPage,
  utcDay,
} from '../../model';
import type { PayoffLeg, SpotWindowLiveData } from '../../shell';
import { ipcBridge } from '../../shell/bridge/page';

/** The open positions as the payoff window draws them. An option that has expired may still be listed as held. */
export const payoffLegs = (rows: readonly PositionsStoryRow[]): PayoffLeg[] =>
  rows
    .filter(({ netQuantity, tradingSymbol }) => netQuantity !== 0 && !hasExpired(tradingSymbol))
    .map((row) => ({
      premium: row.netQuantity > 0 ? row.avgBuyPrice : row.avgSellPrice,
      strikePrice: Number(row.strikePrice),
      qty: Math.abs(row.netQuantity),
      type: row.derivativeType,
      action: row.netQuantity > 0 ? 'Buy' : 'Sell',
      instrumentName: row.instrument,
    }));

/** One value for each index and stock that the feed prices, by its name. */
export const forEachIndex = <Value>(
  brokerKind: BrokersAlias,
  readOf: (id: InstrumentId) => Value,
): Record<string, Value> =>
  Object.fromEntries(
    Object.entries(feedIndexIds(brokerKind)).map(([underlying, id]) => [underlying, readOf(id)]),
  );

export const updatePayoffWindow = (
  cache: QueryClient,
  brokerKind: BrokersAlias,
  rows: readonly PositionsStoryRow[],
): void =>
  ipcBridge()?.send('window-b-positions', {
    positions: payoffLegs(rows),
    instrumentQuotes: forEachIndex(brokerKind, (id) => cache.getQueryData(quoteKey(id)) ?? 0),
  });

/** The last price and the day's record of each index and stock, as the spot window takes them. */
export const indexQuotesOf = (cache: QueryClient, brokerKind: BrokersAlias) =>
  forEachIndex(brokerKind, (id) => ({
    quote: cache.getQueryData(quoteKey(id)) ?? 0,
    ohlCData: cache.getQueryData(ohlcKey(id)),
  }));

/** The lists of samples that the open spot window has got. A list in the cache is never changed in place. */
const samplesOn = perPage(() => ({ sent: new WeakSet<IndexMetricsSample[]>() }));

/** The samples that the spot window lacks. Each long list passes the process that carries the orders only once. */
const changedSamples = (cache: QueryClient): SpotWindowLiveData['indexMetrics'] => {
  const { sent } = samplesOn(cache);
  const changed: SpotWindowLiveData['indexMetrics'] = {};
  for (const symbol of METRICS_SYMBOLS) {
    const samples = cache.getQueryData(indexMetricsHistoryKey(utcDay(), symbol));
    if (!samples || sent.has(samples)) continue;
    sent.add(samples);
    changed[symbol] = samples;
  }
  return changed;
};

/** Sends the indices to the spot window, if it is open. */
export const updateSpotWindow = async (cache: QueryClient, brokerKind: BrokersAlias): Promise<void> => {
  const bridge = ipcBridge();
  if (!bridge || !(await bridge.invoke('is-spot-window-open'))) {
    samplesOn(cache).sent = new WeakSet();
    return;
  }
  bridge.send('spot-window-data', {
    atmValues: cache.getQueryData(atmValuesKey) ?? {},
    indexMetrics: changedSamples(cache),
    instrumentQuotes: indexQuotesOf(cache, brokerKind),
  });
};
