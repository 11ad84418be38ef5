import type { QueryClient } from '@tanstack/react-query';
import { atmValuesKey, feedIndexIds, ohlcKey, quoteKey } from '../../marketdata';
import {
  type BrokersAlias,
  type InstrumentId,
  indexMetricsHistoryKey,
  type PositionsStoryRow,
  utcDay,
} from '../../model';
import type { PayoffLeg } from '../../shell';
import { ipcBridge } from '../../shell/bridge/page';

/** The open positions as the payoff window draws them. */
export const payoffLegs = (rows: readonly PositionsStoryRow[]): PayoffLeg[] =>
  rows
    .filter(({ netQuantity }) => netQuantity !== 0)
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

/** Sends the indices to the spot window, if it is open. */
export const updateSpotWindow = async (cache: QueryClient, brokerKind: BrokersAlias): Promise<void> => {
  const bridge = ipcBridge();
  if (!bridge || !(await bridge.invoke('is-spot-window-open'))) return;
  const today = utcDay();
  const metricsOf = (underlying: string) => cache.getQueryData(indexMetricsHistoryKey(today, underlying));
  bridge.send('spot-window-data', {
    atmValues: cache.getQueryData(atmValuesKey) ?? {},
    indexMetrics: {
      NIFTY: metricsOf('NIFTY'),
      BANKNIFTY: metricsOf('BANKNIFTY'),
      SENSEX: metricsOf('SENSEX'),
    },
    instrumentQuotes: forEachIndex(brokerKind, (id) => ({
      quote: cache.getQueryData(quoteKey(id)) ?? 0,
      ohlCData: cache.getQueryData(ohlcKey(id)),
    })),
  });
};
