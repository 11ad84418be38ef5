import type { QueryClient } from '@tanstack/react-query';
import { LATE_POSITIONS_MS } from '../execution';
import { loadOrderBook } from '../execution/page';
import {
  type BrokerAccount,
  BrokersAlias,
  perPage,
  setting,
  type TradingSymbol,
  userSettingsKey,
  utcDay,
  within,
} from '../model';
import { getInstrumentData } from '../model/page';
import { isNoData, rowsIn } from './brokerAnswers';
import type { BrokerRow } from './brokerRows';
import { memoryOf } from './duties/memory';
import { bookRows } from './orderRows/bookRows';
import { buildStory } from './positions/constructPositionsStory';
import { fetchBrokerPositions } from './positions/fetchPositions';
import { heldOptions } from './positions/heldOptions';
import { fetchNewestPositions } from './positions/newestPositions';
import type { Holding } from './records';

/*
 * What an account holds and has ordered, asked of its broker now. Orders are sized from these readings, so one that
 * is in any doubt fails: taken for "nothing", it would open or close whole positions.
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
  held: Holding[];
  /** Whether they are older than a trade that the page's order book knows, of one option or of any. */
  lacks(tradingSymbol?: TradingSymbol): boolean;
  /** The units that its orders have filled on a side of an option beyond what they show. */
  unitsLacking(tradingSymbol: TradingSymbol, side: 'BUY' | 'SELL'): number;
  /** Whether the broker has had little time yet to show the last trade. */
  isYoung: boolean;
}

export const readPositions = async (
  cache: QueryClient,
  account: BrokerAccount,
): Promise<PositionsReading> => {
  const { brokerName, id } = account;
  const { data } = await within(PATIENCE_MS, fetchNewestPositions(cache, account));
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
    held: rows,
    lacks: (tradingSymbol) => isWithin(LATE_POSITIONS_MS.busy) && memory.lacksFill(data, tradingSymbol),
    unitsLacking: (tradingSymbol, side) => memory.unitsLacking(data, tradingSymbol, side),
    isYoung: isWithin(LATE_POSITIONS_MS.usual),
  };
};

/** The others always show all that is held. */
const brokersWithFilter: BrokersAlias[] = [BrokersAlias.XTS, BrokersAlias.GREEK];

/** By account: the last day on which that was found. Brokers leave out positions now and then. */
const hiddenOn = perPage(() => new Map<number, string>());

/** Whether an account has carried positions overnight that the position filter leaves out. */
export const hidesCarried = async (cache: QueryClient, account: BrokerAccount): Promise<boolean> => {
  const { brokerName, id } = account;
  const isNetWise = setting(cache.getQueryData(userSettingsKey), 'isNetWise');
  if (isNetWise || !brokersWithFilter.includes(brokerName)) return false;
  if (hiddenOn(cache).get(id) === utcDay()) return true;
  await getInstrumentData();
  // At the same moment, for he may be late with both.
  const answers = [fetchBrokerPositions(account, true), fetchBrokerPositions(account, false)];
  const [all, ofToday] = await within(PATIENCE_MS, Promise.all(answers));
  const carried = new Map<TradingSymbol, number>();
  const add = (answer: unknown, sign: number) => {
    for (const { tradingSymbol, netQuantity } of heldOptions(brokerName, answer))
      carried.set(tradingSymbol, (carried.get(tradingSymbol) ?? 0) + sign * netQuantity);
  };
  add(all?.data, 1);
  add(ofToday?.data, -1);
  const isAnyHidden = [...carried.values()].some((units) => units !== 0);
  // A fill between the two answers looks the same.
  const isQuiet = performance.now() >= memoryOf(cache, id).tradedAt + LATE_POSITIONS_MS.usual;
  if (isAnyHidden && isQuiet) hiddenOn(cache).set(id, utcDay());
  return isAnyHidden;
};
