import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { countTriggeredStops } from '../../execution/page';
import { quoteKey } from '../../marketdata';
import {
  accountLabel,
  type BrokerAccount,
  type InstrumentId,
  type PositionsStoryRow,
  positionsStoryKey,
} from '../../model';
import { readSlTarget } from '../../orderupdates/page';
import { reachedLevel } from '../ticks/positionRules';

const PATIENCE_MS = 3000;
/** The order book is long, and a price moves many times a second. */
const COUNT_AGAIN_MS = 500;

interface PassedStop {
  /** When the broker's orders were last counted, on the page's clock. */
  countedAt: number;
  /** Until the user is told that the price stays beyond the stop loss. */
  timer?: ReturnType<typeof setTimeout>;
  /** The stop loss that the user has been told of. */
  told?: unknown;
}

const pages = new WeakMap<QueryClient, Map<InstrumentId, PassedStop>>();

/** The stop loss of a position that is open and whose price is beyond it. */
const passedLevel = (cache: QueryClient, primary: BrokerAccount, id: InstrumentId) => {
  const row = cache
    .getQueryData(positionsStoryKey(primary.id))
    ?.data.find(({ instrumentId }) => instrumentId === id);
  const sl = readSlTarget(cache, 'sl', id);
  const price = cache.getQueryData(quoteKey(id));
  return row?.netQuantity && price && reachedLevel(row, { sl }, price) ? sl?.value : undefined;
};

/** Some of the broker's orders may be triggered only later: those of a trailing stop loss follow it slowly. */
const countTriggered = (
  cache: QueryClient,
  primary: BrokerAccount,
  row: PositionsStoryRow,
  stop: PassedStop,
) => {
  const time = performance.now();
  if (time - stop.countedAt < COUNT_AGAIN_MS) return;
  stop.countedAt = time;
  const { tradingSymbol, netQuantity } = row;
  const side = netQuantity > 0 ? 'SELL' : 'BUY';
  countTriggeredStops({ cache, accountId: primary.id, tradingSymbol, side });
};

/** The broker's order is limited to its stop price: after a jump over that it rests, and the user must hear of it. */
export const noteStopPassed = (cache: QueryClient, primary: BrokerAccount, row: PositionsStoryRow): void => {
  const { instrumentId, tradingSymbol } = row;
  const stops = pages.get(cache) ?? new Map<InstrumentId, PassedStop>();
  const stop = stops.get(instrumentId) ?? { countedAt: Number.NEGATIVE_INFINITY };
  pages.set(cache, stops.set(instrumentId, stop));
  countTriggered(cache, primary, row, stop);
  stop.timer ??= setTimeout(() => {
    stop.timer = undefined;
    const level = passedLevel(cache, primary, instrumentId);
    const isNews = level !== undefined && level !== stop.told;
    stop.told = level;
    if (!isNews) return;
    const notice = `SL of ${tradingSymbol} is passed and the broker's order is not filled`;
    enqueueSnackbar(notice, { variant: 'error', brokerId: accountLabel(primary) });
  }, PATIENCE_MS);
};

/** The price is on the right side of the stop loss: a later passing is a new one. */
export const noteStopNotPassed = (cache: QueryClient, instrumentId: InstrumentId): void => {
  const stops = pages.get(cache);
  clearTimeout(stops?.get(instrumentId)?.timer);
  stops?.delete(instrumentId);
};
