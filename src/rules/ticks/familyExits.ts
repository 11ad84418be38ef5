import type { QueryClient } from '@tanstack/react-query';
import { multiplierOf, shiftedSymbol } from '../../execution';
import { exitMultiplePositions, isStopped, readAccountBooks, sideOrdersOf } from '../../execution/page';
import { createStandingNotice, isMarketOpen } from '../../marketdata/page';
import {
  accountLabel,
  type BrokerAccount,
  getInstrumentDetails,
  indexContractExpirationsKey,
  now,
  type PositionsStoryRow,
  pause,
  perPage,
  primaryBrokerKey,
  setting,
  userSettingsKey,
} from '../../model';
import { storyOf } from '../engines/heldPositions';
import { legOfSymbol } from '../engines/orderLegs';
import { nextPause } from '../nextPause';
import { accountById, familyAccounts, isTradingOnPaper } from '../reconcile/family';

const LOOK_AGAIN_MS = 500;

/** A position of a family account whose primary has closed its own, or a part of it. Quantities are in units. */
interface Follower {
  cache: QueryClient;
  accountId: number;
  /** As the primary held it before its exit. */
  ofPrimary: PositionsStoryRow;
  /** On the page's clock, when the exit began. */
  since: number;
  held: number | undefined;
  /** What of it the exit closes, where the primary takes no orders: its positions do not tell then what it would keep. */
  closes?: number;
}

/** All whose primary is closing, or who have not followed it yet. */
const followersOn = perPage(() => new Set<Follower>());

/** What an account holds on the side that the exit closes; nothing while its positions are not known. */
const heldOn = (cache: QueryClient, accountId: number, tradingSymbol: string, isSold: boolean) => {
  const story = storyOf(cache, accountId);
  const net = story?.find((row) => row.tradingSymbol === tradingSymbol)?.netQuantity ?? 0;
  return story && Math.max(0, isSold ? -net : net);
};

/** Whether any account that copies the primary holds one of its positions, or may. */
export const doesFamilyHold = (cache: QueryClient, positions: readonly PositionsStoryRow[]): boolean =>
  familyAccounts(cache, cache.getQueryData(primaryBrokerKey)?.id).some((account) =>
    positions.some(
      ({ tradingSymbol, netQuantity, instrument }) =>
        multiplierOf(account, instrument) > 0 &&
        heldOn(cache, account.id, shiftedSymbol(account, tradingSymbol), netQuantity < 0) !== 0,
    ),
  );

/** What the account still holds beyond its share; nothing while that is not known. */
const surplusOf = ({ cache, accountId, ofPrimary, held = 0, closes }: Follower): number | undefined => {
  const { tradingSymbol, netQuantity, instrument, expiry } = ofPrimary;
  const account = accountById(cache, accountId);
  const primary = cache.getQueryData(primaryBrokerKey);
  if (!account || !primary) return 0;
  const isSold = netQuantity < 0;
  const size = Math.abs(netQuantity);
  const keeps = closes === undefined ? heldOn(cache, primary.id, tradingSymbol, isSold) : size - closes;
  const holds = heldOn(cache, accountId, shiftedSymbol(account, tradingSymbol), isSold);
  if (keeps === undefined || holds === undefined) return undefined;
  if (keeps === 0) return holds;
  const { LotSize: lot } = getInstrumentDetails(
    cache.getQueryData(indexContractExpirationsKey),
    instrument,
    expiry,
  );
  if (!lot) return undefined;
  const lotsOf = (units: number) => Number(((units * multiplierOf(account, instrument)) / lot).toFixed(6));
  // Alone it is not brought up to the share of what the primary keeps: its exit may have been rounded down.
  const follows = (closes === undefined ? Math.ceil : Math.floor)(lotsOf(size - keeps)) * lot;
  // Of a part it has to follow no more than its own share: what it held beyond that is its own.
  const leaves = Math.max(Math.ceil(lotsOf(keeps)) * lot, held - follows);
  return Math.max(0, holds - leaves);
};

/** Its exits may still be on their way, or wait at the broker for their price. */
const isClosing = ({ cache, accountId, ofPrimary }: Follower, account: BrokerAccount): boolean => {
  const side = ofPrimary.netQuantity < 0 ? 'BUY' : 'SELL';
  const exits = sideOrdersOf(cache, accountId, shiftedSymbol(account, ofPrimary.tradingSymbol), side);
  return exits.inFlight() > 0 || exits.working() > 0;
};

/** From then on the two are no longer the same trade. A primary that takes no orders opens nothing: the account tells. */
const hasReopened = ({ cache, accountId, ofPrimary, since, closes }: Follower): boolean => {
  const { tradingSymbol, netQuantity } = ofPrimary;
  const account = closes === undefined ? cache.getQueryData(primaryBrokerKey) : accountById(cache, accountId);
  if (!account) return true;
  const symbol = closes === undefined ? tradingSymbol : shiftedSymbol(account, tradingSymbol);
  const entries = sideOrdersOf(cache, account.id, symbol, netQuantity < 0 ? 'SELL' : 'BUY');
  return entries.day.enteredSince(since) > 0;
};

const exitAgain = async (follower: Follower, positionBroker: BrokerAccount, units: number): Promise<void> => {
  const { cache, ofPrimary } = follower;
  const side = ofPrimary.netQuantity < 0 ? 'BUY' : 'SELL';
  const leg = legOfSymbol(shiftedSymbol(positionBroker, ofPrimary.tradingSymbol), side, units);
  await exitMultiplePositions({
    legs: [{ ...leg, positionBroker, isExit: true }],
    cache,
    setTimestamp: () => {},
    primaryBroker: cache.getQueryData(primaryBrokerKey) ?? positionBroker,
    logContext: { isRepeat: true, message: 'Family exit tried again', executedAt: now() },
  });
};

/** What the last page has sent must show first. */
const readBooks = async (cache: QueryClient, account: BrokerAccount): Promise<boolean> => {
  const accounts = [account, cache.getQueryData(primaryBrokerKey) ?? account];
  const readings = await Promise.all(accounts.map(({ id }) => readAccountBooks(cache, id)));
  return readings.every(Boolean);
};

/** Until the books come nobody else says that the account may be open. */
const learnBooks = async (
  { cache, ofPrimary }: Follower,
  account: BrokerAccount,
  notice: ReturnType<typeof createStandingNotice>,
): Promise<boolean> => {
  const unknown = `it is not known yet whether ${ofPrimary.tradingSymbol} is closed. Check the order book`;
  const tell = () => notice.show(unknown, accountLabel(account));
  const telling = setTimeout(tell, nextPause());
  const isRead = await readBooks(cache, account);
  clearTimeout(telling);
  if (isRead) return true;
  tell();
  await pause(nextPause());
  return false;
};

const follow = async (follower: Follower, { isCutOff = false } = {}): Promise<void> => {
  const { cache, accountId, ofPrimary } = follower;
  let areBooksKnown = !isCutOff;
  const notice = createStandingNotice();
  let wait = nextPause();
  // Copies come with the fills of the primary.
  await pause(wait + setting(cache.getQueryData(userSettingsKey), 'copyDelay'));
  for (;;) {
    const account = familyAccounts(cache, cache.getQueryData(primaryBrokerKey)?.id).find(
      ({ id }) => id === accountId,
    );
    // A safe exit asks the trader by itself.
    const isFollowing = account && multiplierOf(account, ofPrimary.instrument) > 0;
    if (!isFollowing || isStopped(cache, accountId) || hasReopened(follower)) break;
    if (!areBooksKnown) {
      areBooksKnown = await learnBooks(follower, account, notice);
      continue;
    }
    const surplus = surplusOf(follower);
    if (surplus === 0) break;
    if (surplus === undefined || isClosing(follower, account) || !isMarketOpen()) {
      await pause(LOOK_AGAIN_MS);
      continue;
    }
    notice.show(
      `the exit of ${ofPrimary.tradingSymbol} has failed. It is tried again. Check the order book`,
      accountLabel(account),
    );
    await exitAgain(follower, account, surplus);
    await pause(wait);
    wait = nextPause(wait);
  }
  notice.takeDown();
  followersOn(cache).delete(follower);
};

/**
 * To be called before an exit of the primary's positions. The answer is for afterwards: where it has closed them, a family
 * account whose own exit has failed is tried until it holds its share of what the primary keeps. `part` is what is closed
 * of each position, where that is not all of it.
 */
export const watchFamily = (
  cache: QueryClient,
  positions: readonly PositionsStoryRow[],
  part?: number,
): ((hasClosed: boolean) => void) => {
  if (isTradingOnPaper(cache)) return () => {};
  const isFamilyOnly = setting(cache.getQueryData(userSettingsKey), 'disable_primary');
  const since = performance.now();
  const followers = familyAccounts(cache, cache.getQueryData(primaryBrokerKey)?.id).flatMap((account) =>
    positions.map((ofPrimary): Follower => {
      const { tradingSymbol, netQuantity } = ofPrimary;
      const held = heldOn(cache, account.id, shiftedSymbol(account, tradingSymbol), netQuantity < 0);
      const closes = isFamilyOnly ? (part ?? Math.abs(netQuantity)) : undefined;
      return { cache, accountId: account.id, ofPrimary, since, held, closes };
    }),
  );
  const following = followers.filter(({ held }) => held !== 0);
  for (const follower of following) followersOn(cache).add(follower);
  return (hasClosed) => {
    for (const follower of following) {
      if (hasClosed) void follow(follower);
      else followersOn(cache).delete(follower);
    }
  };
};

/** What the next page needs to go on with a follower. */
export type CutOffFollower = Pick<Follower, 'accountId' | 'ofPrimary' | 'held' | 'closes'>;

export const followersLeft = (cache: QueryClient): CutOffFollower[] =>
  [...followersOn(cache)]
    .filter((follower) => !hasReopened(follower))
    .map(({ accountId, ofPrimary, held, closes }) => ({ accountId, ofPrimary, held, closes }));

/** Goes on where a reload has cut the last page off. */
export const followOn = (cache: QueryClient, cutOff: CutOffFollower): Promise<void> => {
  const follower = { ...cutOff, cache, since: performance.now() };
  followersOn(cache).add(follower);
  return follow(follower, { isCutOff: true });
};
