import type { QueryClient } from '@tanstack/react-query';
import { isMarketOpen } from '../../marketdata/page';
import {
  type BrokerAccount,
  type BrokersAlias,
  hasPositionFilter,
  isDayWise,
  type PositionsStoryRow,
  perPage,
  type TradingSymbol,
  utcDay,
  within,
} from '../../model';
import { getInstrumentData } from '../../model/page';
import type { Holding } from '../records';
import { fetchBrokerPositions } from './fetchPositions';
import { heldOptions } from './heldOptions';

/*
 * With the position filter "Day Wise", an order for all accounts goes by what today's trades have left open at each
 * account. Some brokers then list nothing else, and hide what was carried overnight. These hidden units stay the same
 * all day, so they are learnt once. Added to the list, they tell what such an account really holds.
 */

const PATIENCE_MS = 10_000;

type Units = ReadonlyMap<TradingSymbol, number>;

const NONE: Units = new Map();

/** By account. Not settled before the market opens, because a broker may still list yesterday's trades. */
const hiddenOn = perPage(() => new Map<number, { units: Units; day: string; isSettled: boolean }>());

/** Whether the broker of this account lists only what has been traded today. */
export const mayHide = (cache: QueryClient, { brokerName }: BrokerAccount): boolean =>
  isDayWise(cache) && hasPositionFilter(brokerName);

/** What an account has carried in and the page does not show, in units, as far as that is known. */
export const hiddenUnits = (cache: QueryClient, account: BrokerAccount): Units => {
  const known = hiddenOn(cache).get(account.id);
  return mayHide(cache, account) && known?.day === utcDay() ? known.units : NONE;
};

const unitsBeyond = (all: Units, shown: Units): Units =>
  new Map(
    [...new Set([...all.keys(), ...shown.keys()])]
      .map((option) => [option, (all.get(option) ?? 0) - (shown.get(option) ?? 0)] as const)
      .filter(([, units]) => units !== 0),
  );

const areSame = (one: Units, other: Units): boolean => unitsBeyond(one, other).size === 0;

/** Asks the broker once a day which units his list hides. */
export const learnHiddenUnits = async (cache: QueryClient, account: BrokerAccount): Promise<void> => {
  const { id, brokerName } = account;
  const known = hiddenOn(cache).get(id);
  if (!mayHide(cache, account) || (known?.isSettled && known.day === utcDay())) return;
  await getInstrumentData();
  const ask = async (isNetWise: boolean): Promise<Units> => {
    const { data } = await within(PATIENCE_MS, fetchBrokerPositions(account, isNetWise));
    return new Map(heldOptions(brokerName, data).map((held) => [held.tradingSymbol, held.netQuantity]));
  };
  const read = () => Promise.all([ask(false), ask(true)]);
  let [last, next] = [await read(), await read()];
  // A fill between two answers, or a position that one of them leaves out, would count as carried in all day.
  const deadline = performance.now() + PATIENCE_MS;
  while (!areSame(last[0], next[0]) || !areSame(last[1], next[1])) {
    if (performance.now() > deadline) throw new Error('The positions change with every answer.');
    [last, next] = [next, await read()];
  }
  const [shown, all] = next;
  // A broker who lists nothing at all may list the positions again later, so he is asked again.
  const isSettled = isMarketOpen() && all.size > 0;
  hiddenOn(cache).set(id, { units: unitsBeyond(all, shown), day: utcDay(), isSettled });
};

/** How much of the day's trades is still open. Trades that have closed what was carried in have opened nothing. */
export const openOfToday = ({ tradingSymbol, netQuantity }: Holding, hidden: Units): number => {
  const held = netQuantity + (hidden.get(tradingSymbol) ?? 0);
  if (held * netQuantity <= 0) return 0;
  return Math.abs(held) < Math.abs(netQuantity) ? held : netQuantity;
};

/** The rows of a list that shows all, cut to what today's trades have left open. Undefined where nothing differs. */
export const rowsOfToday = (
  cache: QueryClient,
  brokerName: BrokersAlias,
  positions: unknown,
  rows: readonly PositionsStoryRow[],
): PositionsStoryRow[] | undefined => {
  if (!isDayWise(cache)) return undefined;
  const carried = new Map(
    heldOptions(brokerName, positions).flatMap(({ tradingSymbol, carriedQuantity }) =>
      carriedQuantity ? [[tradingSymbol, carriedQuantity] as const] : [],
    ),
  );
  if (carried.size === 0) return undefined;
  return rows.map((row) => {
    const traded = row.netQuantity - (carried.get(row.tradingSymbol) ?? 0);
    return { ...row, netQuantity: openOfToday({ ...row, netQuantity: traded }, carried) };
  });
};

/** All that an account holds: the rows of its story, together with what the broker's list hides. */
export const withHidden = (
  cache: QueryClient,
  account: BrokerAccount,
  rows: readonly PositionsStoryRow[],
): readonly Holding[] => {
  const hidden = hiddenUnits(cache, account);
  if (hidden.size === 0) return rows;
  const listed = new Set(rows.map(({ tradingSymbol }) => tradingSymbol));
  const unlisted = [...hidden].filter(([option]) => !listed.has(option));
  return [
    ...rows.map((row) => ({
      ...row,
      netQuantity: row.closedBuyQuantity - row.closedSellQuantity + (hidden.get(row.tradingSymbol) ?? 0),
    })),
    ...unlisted.map(([tradingSymbol, netQuantity]) => ({ tradingSymbol, netQuantity })),
  ];
};
