import type { QueryClient } from '@tanstack/react-query';
import { LATE_POSITIONS_MS, orderBookKey } from '../../execution';
import { noteUnlisted } from '../../execution/reports';
import { sideOrdersOf } from '../../execution/underway';
import { type BrokerAccount, pause, type Side, type TradingSymbol, within } from '../../model';
import { memoryOf } from '../duties/memory';
import { positionsKey } from '../keys';
import { heldOptions } from './heldOptions';
import { optionsIn } from './newerRows';

/*
 * Brokers leave out a position now and then, or all of them, and whole positions would be opened or closed by that.
 */

const ORDER_BOOK_MS = 500;

/** The order book tells whether somebody has closed what the answer lacks, even if the event of it was lost. */
export const readOrdersOfMissing = async (
  cache: QueryClient,
  { id, brokerName }: BrokerAccount,
  answer: unknown,
): Promise<void> => {
  const listed = optionsIn(brokerName, answer);
  const shown = heldOptions(brokerName, cache.getQueryData(positionsKey(id))?.data);
  const isAllListed = shown.every((held) => held.netQuantity === 0 || listed.has(held.tradingSymbol));
  const queryKey = orderBookKey(id);
  if (isAllListed || !cache.getQueryState(queryKey)) return;
  const reading = cache.refetchQueries({ queryKey, exact: true }, { cancelRefetch: false });
  await within(ORDER_BOOK_MS, reading).catch(() => {});
  // The order book stands in the cache a moment later.
  await pause(0);
};

/** The options that are known to be open and that the answer lacks, though nobody is known to have closed them. */
const optionsMissed = (
  cache: QueryClient,
  { id, brokerName }: BrokerAccount,
  known: unknown,
  answer: unknown,
): TradingSymbol[] => {
  const { unitsLacking } = memoryOf(cache, id);
  const listed = optionsIn(brokerName, answer);
  return heldOptions(brokerName, known).flatMap(({ tradingSymbol, netQuantity }) => {
    if (netQuantity === 0 || listed.has(tradingSymbol)) return [];
    const lacking = (side: Side) => unitsLacking(known, tradingSymbol, side);
    return netQuantity + lacking('BUY') - lacking('SELL') === 0 ? [] : tradingSymbol;
  });
};

const openedSince = (cache: QueryClient, id: number, option: TradingSymbol, moment: number): number =>
  sideOrdersOf(cache, id, option, 'BUY').day.openedSince(moment) +
  sideOrdersOf(cache, id, option, 'SELL').day.openedSince(moment);

/** What becomes of the positions that an answer lacks. */
export const missedPositions = (
  cache: QueryClient,
  account: BrokerAccount,
  known: unknown,
  answer: unknown,
  askedAt: number,
) => {
  const { id, brokerName } = account;
  const { missingSince, listedOpen } = memoryOf(cache, id);
  for (const { tradingSymbol, netQuantity } of heldOptions(brokerName, known))
    if (netQuantity === 0) listedOpen.delete(tradingSymbol);
  const listed = heldOptions(brokerName, answer);
  const isAnyListed = listed.some(({ netQuantity }) => netQuantity !== 0);
  for (const { tradingSymbol, netQuantity } of listed) {
    missingSince.delete(tradingSymbol);
    if (netQuantity !== 0) listedOpen.add(tradingSymbol);
  }
  const missed = optionsMissed(cache, account, known, answer);
  for (const option of missed) if (!missingSince.has(option)) missingSince.set(option, askedAt);
  const isSince = (since: number, patience: number) => askedAt < since + patience;
  return {
    countsAsOpen: (option: TradingSymbol): boolean =>
      missed.includes(option) && isSince(missingSince.get(option)!, LATE_POSITIONS_MS.usual),
    /** Whether the broker may still list a missing position again. */
    mayComeBack: [...missingSince.values()].some((since) => isSince(since, LATE_POSITIONS_MS.unlisted)),
    /**
     * Has exits of missing positions wait until the broker lists them again: he may have squared them off himself. An
     * answer that lists nothing changes nothing, and a position opened a moment ago, or never listed, is only late.
     */
    holdExits: (): void => {
      const isLate = (option: TradingSymbol) =>
        !listedOpen.has(option) || openedSince(cache, id, option, askedAt - LATE_POSITIONS_MS.busy) > 0;
      const isHeld = ([option, since]: [TradingSymbol, number]) =>
        isSince(since, LATE_POSITIONS_MS.busy) && !isLate(option);
      const held = [...missingSince].filter(isHeld);
      if (isAnyListed) noteUnlisted(cache, id, new Set(held.map(([option]) => option)));
    },
  };
};
