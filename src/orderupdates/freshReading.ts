import type { QueryClient } from '@tanstack/react-query';
import { LATE_POSITIONS_MS } from '../execution';
import { loadOrderBook } from '../execution/page';
import { type BrokerAccount, type Side, type TradingSymbol, within } from '../model';
import { getInstrumentData } from '../model/page';
import { isNoData, rowsIn } from './brokerAnswers';
import type { BrokerRow } from './brokerRows';
import { memoryOf } from './duties/memory';
import { bookRows } from './orderRows/bookRows';
import { buildStory } from './positions/constructPositionsStory';
import { learnHiddenUnits, withHidden } from './positions/hiddenPositions';
import { fetchNewestPositions } from './positions/newestPositions';
import type { Holding } from './records';

/*
 * These functions ask a broker what an account holds and has ordered at this moment. Orders are sized from the
 * readings, so a reading that is in any doubt fails: taken for "nothing", it would open or close whole positions.
 */

const PATIENCE_MS = 10_000;

export const readOrderBook = async (account: BrokerAccount): Promise<BrokerRow[]> => {
  try {
    const { data } = await within(PATIENCE_MS, loadOrderBook(account));
    return rowsIn(data, (body) => bookRows(body, account.brokerName));
  } catch (failure) {
    if (isNoData(failure)) return [];
    throw failure;
  }
};

export interface PositionsReading {
  /** All that the account holds, whatever the page shows. */
  held: readonly Holding[];
  /** Whether the positions are older than a trade that the page's order book knows, in one option or in any. */
  lacks(tradingSymbol?: TradingSymbol): boolean;
  /** The units that the account's orders have filled on one side of an option and the positions do not show. */
  unitsLacking(tradingSymbol: TradingSymbol, side: Side): number;
  /** Whether the broker has had little time yet to show the last trade. */
  isYoung: boolean;
}

export const readPositions = async (
  cache: QueryClient,
  account: BrokerAccount,
): Promise<PositionsReading> => {
  const { brokerName, id } = account;
  const answers = [fetchNewestPositions(cache, account), learnHiddenUnits(cache, account)] as const;
  const [{ data }] = await within(PATIENCE_MS, Promise.all(answers));
  const instruments = await getInstrumentData();
  const { rows } = buildStory(brokerName, data, {
    instruments,
    feedBroker: brokerName,
    lookupBroker: brokerName,
    movesByExchangeInterval: false,
    initialMoveTo: 0,
  });
  const memory = memoryOf(cache, id);
  const isWithin = (time: number) => performance.now() < memory.tradedAt + time;
  return {
    held: withHidden(cache, account, rows),
    lacks: (tradingSymbol) => isWithin(LATE_POSITIONS_MS.busy) && memory.lacksFill(data, tradingSymbol),
    unitsLacking: (tradingSymbol, side) => memory.unitsLacking(data, tradingSymbol, side),
    isYoung: isWithin(LATE_POSITIONS_MS.usual),
  };
};
