import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { nextPause } from '../../execution/page';
import { readAccountBooks } from '../../execution/underway';
import { allOhlcKey } from '../../marketdata';
import {
  createStandingNotice,
  isMarketOpen,
  priceMoves,
  registerCatchUp,
  renewLines,
} from '../../marketdata/page';
import {
  accountLabel,
  type BrokerAccount,
  brokerAccountsKey,
  isAtForeignTime,
  now,
  pause,
  primaryBrokerKey,
  tradingHours,
  utcDay,
  within,
} from '../../model';
import { nameArmed } from '../armed/countArmed';
import { storyOf } from '../engines/heldPositions';
import { mtmAccounts } from '../mtm/computeBrokerMtm';
import { awaitsPredefinedLevel } from './predefinedLevels';
import { heldBy, type Missing, unreadAccounts, whatIsMissing } from './whatIsMissing';

/** After this time without a move the prices count as silent. An index moves every second. */
const SILENCE_MS = 15_000;
/** For so long after the opening a broker may still not list what was carried over from the day before. */
const OPENING_MS = 300_000;
/** How long after the opening the price feed knows of the new day. */
const NEW_DAY_MS = 60_000;
/** How long a page may have no prices, or an account no positions, before the trader is told. */
const START_MS = 4000;
/** The waits between two renewals of the lines double up to this, since on a holiday no new line helps. */
const LONGEST_WAIT_MS = 240_000;
const LOOK_EVERY_MS = 1000;
const BOOKS_PATIENCE_MS = 3000;
const READ_AGAIN_MS = 300;
const RELOAD = 'Press (Ctrl + R)';

/** Whether a stop loss, a limit or a rule may have to act. Positions that are not known yet may have one. */
const mayBeDue = (cache: QueryClient, primary: BrokerAccount): boolean =>
  isMarketOpen() &&
  (unreadAccounts(cache, primary).length > 0 ||
    heldBy(cache, primary).some((row) => awaitsPredefinedLevel(cache, row)) ||
    nameArmed(cache) !== '');

/** Says what is wrong, what cannot act because of it, and what the trader can do. */
const noticeOf = (
  cache: QueryClient,
  primary: BrokerAccount,
  { what, idle = 'stop losses', advice = RELOAD }: Pick<Missing, 'what' | 'idle' | 'advice'>,
): string => `${what}${mayBeDue(cache, primary) ? `, ${idle} cannot act` : ''}. ${advice}`;

const isAnythingHeld = (cache: QueryClient): boolean =>
  mtmAccounts(cache.getQueryData(primaryBrokerKey), cache.getQueryData(brokerAccountsKey)?.data).some(
    ({ id }) => storyOf(cache, id)?.some((row) => row.netQuantity !== 0),
  );

/** Checks once a second whether the page has what its levels need. */
interface Watcher {
  look(): void;
  end(): void;
}

/** Watches whether prices move while the market is open. The last prices, which a new line sends again, are no move. */
const watchPrices = (cache: QueryClient, primary: () => BrokerAccount): Watcher => {
  const notice = createStandingNotice('connection');
  let last = { moves: priceMoves(), clock: now() };
  let silentSince = performance.now();
  let renewsAfter = SILENCE_MS;

  const look = () => {
    const present = { moves: priceMoves(), clock: now() };
    const isSilent = present.moves === last.moves && present.clock !== last.clock && isMarketOpen();
    last = present;
    const isKnown = renewsAfter > SILENCE_MS;
    // Silence begins only while positions are open. Once it has made the lines open anew it lasts, even if the books
    // then show that nothing is held any more.
    if (!isSilent || !(isKnown || isAnythingHeld(cache))) {
      silentSince = performance.now();
      renewsAfter = SILENCE_MS;
      return notice.takeDown();
    }
    const silence = performance.now() - silentSince;
    if (silence >= (present.moves === 0 ? START_MS : SILENCE_MS))
      notice.show(noticeOf(cache, primary(), { what: 'no prices' }), accountLabel(primary()));
    if (silence < renewsAfter) return;
    renewsAfter += Math.min(renewsAfter, LONGEST_WAIT_MS);
    renewLines();
  };
  return { look, end: notice.takeDown };
};

const watchWhatIsMissing = (
  cache: QueryClient,
  primary: () => BrokerAccount,
  atmPremium: () => number,
): Watcher => {
  const notice = createStandingNotice();
  /** How long each kind has been missing since all was well: two that take turns do not begin at 0 each time. */
  const lasted = new Map<Missing['kind'], number>();
  let last: { kind: Missing['kind']; at: number } | undefined;
  const look = () => {
    const missing = whatIsMissing(cache, primary(), atmPremium());
    const at = performance.now();
    if (last) lasted.set(last.kind, (lasted.get(last.kind) ?? 0) + at - last.at);
    if (!missing) lasted.clear();
    last = missing && { kind: missing.kind, at };
    if (!missing || (lasted.get(missing.kind) ?? 0) < START_MS) return notice.takeDown();
    notice.show(noticeOf(cache, primary(), missing), missing.accounts);
  };
  return { look, end: notice.takeDown };
};

/** Only a plain browser shows the computer's time zone. The trader may correct it while the page is open. */
const watchTimeZone = (_: QueryClient, primary: () => BrokerAccount): Watcher => {
  const notice = createStandingNotice();
  const look = () => {
    if (!isAtForeignTime()) return notice.takeDown();
    const trouble =
      "this computer does not show India's time, stop losses and timed orders miss a part of the day";
    notice.show(`${trouble}. Set its time zone to India's`, accountLabel(primary()));
  };
  return { look, end: notice.takeDown };
};

/**
 * Reads the positions and the day's highs and lows again once the market has opened. Before that, a broker may not list
 * the positions from the day before yet, and the price feed still has that day; no later event would correct either.
 * The machine may sleep through the opening, and a page may stay open for days.
 */
const watchOpening = (cache: QueryClient): Watcher => {
  const openDay = () => (tradingHours() === 'within' ? utcDay() : undefined);
  let readOn = openDay();
  let isOver = false;
  /**
   * Reads an account's books until they show positions or, after the first five minutes, until the broker answers at
   * all. Brokers refuse a lot in these minutes, and an account that is switched off answers only once it is on.
   */
  const read = async (id: number) => {
    const end = performance.now() + OPENING_MS;
    const isKnown = async () =>
      (await readAccountBooks(cache, id)) && (performance.now() >= end || !!storyOf(cache, id)?.length);
    for (let wait = nextPause(); !(await isKnown()); wait = nextPause(wait)) {
      await pause(wait);
      if (isOver || !openDay()) return;
    }
  };
  const readDay = async () => {
    await pause(NEW_DAY_MS);
    if (!isOver) await cache.refetchQueries({ queryKey: allOhlcKey });
  };
  const look = () => {
    const today = openDay();
    if (!today || today === readOn) return;
    readOn = today;
    void readDay();
    const accounts = cache.getQueryData(brokerAccountsKey)?.data;
    for (const { id } of mtmAccounts(cache.getQueryData(primaryBrokerKey), accounts)) void read(id);
  };
  const end = () => {
    isOver = true;
  };
  return { look, end };
};

/** After a lost line the trader may have closed at his broker. Without an answer in time the last positions count. */
const readBooks = async (cache: QueryClient, accountId: number): Promise<void> => {
  const end = performance.now() + BOOKS_PATIENCE_MS;
  const isRead = () => within(end - performance.now(), readAccountBooks(cache, accountId)).catch(() => false);
  while (!(await isRead()) && performance.now() < end) await pause(READ_AGAIN_MS);
};

/**
 * Tells the trader when his levels cannot act. A line can stay open and bring nothing, a feed may never have begun, and
 * a broker may not answer with his books. While positions are open and no price moves, a notice stands and all lines
 * are opened anew. The first prices after a lost line wait until the books are read.
 */
export const useSilenceWatch = (primary: BrokerAccount, atmPremium: () => number): void => {
  const cache = useQueryClient();
  useEffect(() => registerCatchUp(() => readBooks(cache, primary.id)), [cache, primary.id]);
  const primaryNow = useEffectEvent(() => primary);
  const atmPremiumNow = useEffectEvent(atmPremium);
  useEffect(() => {
    const watchers = [watchPrices, watchWhatIsMissing, watchTimeZone, watchOpening].map((watch) =>
      watch(
        cache,
        () => primaryNow(),
        () => atmPremiumNow(),
      ),
    );
    const timer = setInterval(() => {
      for (const { look } of watchers) look();
    }, LOOK_EVERY_MS);
    return () => {
      clearInterval(timer);
      for (const { end } of watchers) end();
    };
  }, [cache]);
};
