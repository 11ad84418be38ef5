import type { QueryClient } from '@tanstack/react-query';
import { noteChange, openLedger } from '../../execution/underway';
import { type BrokerAccount, perPage, utcDay } from '../../model';
import { getInstrumentData } from '../../model/page';
import { positionsKey } from '../keys';
import type { ClosedPositions } from '../records';
import { keptClosed } from '../storedKeys';
import { heldOptions } from './heldOptions';
import { optionsIn, withNewerRows, withoutOptions } from './newerRows';
import { positionsFormats } from './table';

/** What was closed today, by the position list that has shown it. The next page goes on with it. */
const closedOn = perPage(
  (cache): Map<string, ClosedPositions> => new Map(openLedger(cache, keptClosed, () => [...closedOn(cache)])),
);

/**
 * Adds to the broker's answer what has been closed today and is no longer listed, because some brokers drop it.
 * Otherwise the MTM would lose what these positions have earned, and could pass a stop loss.
 */
export const withClosedToday = async (
  cache: QueryClient,
  { id, brokerName }: BrokerAccount,
  answer: unknown,
  list: string,
): Promise<unknown> => {
  const day = utcDay();
  const last = closedOn(cache).get(list);
  const kept = last?.day === day ? last : undefined;
  // A broker's answer cannot be read without the instrument lists.
  if (kept) await getInstrumentData();
  const cached = cache.getQueryData(positionsKey(id));
  const shown = cached?.tradingDay === day && cached.list === list ? cached.data : undefined;
  const held = heldOptions(brokerName, shown);
  const optionsWhere = (isMeant: (netQuantity: number) => boolean) =>
    held.filter(({ netQuantity }) => isMeant(netQuantity)).map(({ tradingSymbol }) => tradingSymbol);
  const closed = optionsWhere((net) => net === 0);
  if (closed.length === 0 && !kept) return answer;

  const listed = optionsIn(brokerName, answer);
  const dropped = new Set(closed.filter((option) => !listed.has(option)));
  if (dropped.size === 0 && !kept) return answer;
  const { rowsOf, withRows } = positionsFormats[brokerName];
  const before = kept?.positions ?? withRows(undefined, []);
  const stillClosed = withoutOptions(brokerName, before, new Set(optionsWhere((net) => net !== 0)));
  const positions = withNewerRows(brokerName, shown, stillClosed, (_, option) => dropped.has(option!));
  const isAll = held.length > 0 ? closed.length === held.length : kept?.isAll === true;
  if (positions !== before || isAll !== kept?.isAll) {
    closedOn(cache).set(list, { day, positions, isAll });
    noteChange(cache);
  }
  // If a broker lists nothing for once, he must not seem to list closed positions alone.
  if (!rowsOf(answer)?.length && !isAll) return answer;
  return withNewerRows(brokerName, positions, answer, (_, option) => !listed.has(option!));
};
