import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { nextPause } from '../../execution/page';
import { optionsOnTheirWay, readAccountBooks } from '../../execution/underway';
import { allOhlcKey } from '../../marketdata';
import {
  arePricesFlowing,
  createStandingNotice,
  isMarketOpen,
  registerCatchUp,
  renewLines,
  sinceLastMove,
  waitingPrices,
  watchForSleep,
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
import { isRuleActive, nameArmed } from '../armed/countArmed';
import { storyOf } from '../engines/heldPositions';
import { mtmAccounts } from '../mtm/computeBrokerMtm';
import { awaitsPredefinedLevel } from './predefinedLevels';
import { heldBy, type Missing, unreadAccounts, whatIsMissing } from './whatIsMissing';

/** After this time without a move the prices count as silent. An index moves every second. */
const SILENCE_MS = 15_000;
/** A sleep of the computer counts as so long a silence: few lines outlive it, and they have three seconds to show it. */
const SLEPT_MS = 12_000;
/** For so long after the opening a broker may still not list what was carried over from the day before. */
const OPENING_MS = 300_000;
/** How long after the opening the price feed knows of the new day. */
const NEW_DAY_MS = 60_000;
/** How long a page may have no prices, or an account no positions, before the trader is told. */
const START_MS = 4000;
/** The waits between two renewals of the lines double up to this, since on a holiday no new line helps. */
const LONGEST_WAIT_MS = 240_000;
const LOOK_EVERY_MS = 1000;
/** Within this time a line that works brings its next price. */
const NEXT_PRICE_MS = 2000;
const BOOKS_PATIENCE_MS = 3000;
/** A family account whose session has expired must not hold the primary's stop losses up for longer. */
const FAMILY_PATIENCE_MS = 1000;
const READ_AGAIN_MS = 300;
const RELOAD = 'Press (Ctrl + R)';

/** What needs prices to act. A scheduled exit does not. */
const PRICED = ['stopLosses', 'targets', 'mtmLimits', 'atmLimits', 'accountLimits', 'rules'] as const;

/** Whether a stop loss, a limit or a rule may have to act. Positions that are not known yet may have one. */
const mayBeDue = (cache: QueryClient, primary: BrokerAccount): boolean =>
  isMarketOpen() &&
  (unreadAccounts(cache, primary).length > 0 ||
    heldBy(cache, primary).some((row) => awaitsPredefinedLevel(cache, row)) ||
    nameArmed(cache, PRICED) !== '');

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

/** Whether a timed entry waits. Entries of other kinds stay from day to day: the notice would come on each holiday. */
const isEntryWaiting = (cache: QueryClient, { id }: BrokerAccount): boolean =>
  Boolean(storyOf(cache, id)) && isRuleActive(cache, 'TimeBasedEntry');

/** Checks once a second whether the page has what its levels need. */
interface Watcher {
  look(): void;
  end(): void;
}

/** Watches whether prices move while the market is open. */
const watchPrices = (cache: QueryClient, primary: () => BrokerAccount): Watcher => {
  const notice = createStandingNotice('connection');
  let last = { clock: now(), at: Date.now(), passed: 0 };
  let silence = 0;
  let renewsAfter = SILENCE_MS;
  let isTold = false;

  const countSilence = () => {
    const [clock, at] = [now(), Date.now()];
    const isOpen = clock !== last.clock && isMarketOpen();
    // The clock may have been set back.
    const passed = Math.abs(at - last.at);
    // A browser lets a hidden page look only once a minute, which is no sleep.
    const hasSlept = passed > SLEPT_MS && last.passed <= SLEPT_MS;
    last = { clock, at, passed };
    if (!isOpen) silence = 0;
    else silence = hasSlept ? SLEPT_MS : Math.min(silence + passed, renewsAfter);
    // A new line also sends the last prices. After it, only prices that go on moving end the silence.
    if (renewsAfter === SILENCE_MS || arePricesFlowing()) silence = Math.min(silence, sinceLastMove());
    if (silence < SILENCE_MS) renewsAfter = SILENCE_MS;
    // A line that has just brought prices stays, even if they wait until a slow broker has told the positions.
    if (waitingPrices.size > 0 || sinceLastMove() < NEXT_PRICE_MS)
      silence = Math.min(silence, renewsAfter - NEXT_PRICE_MS);
  };
  const look = () => {
    countSilence();
    const haveMoved = sinceLastMove() !== Number.POSITIVE_INFINITY;
    const isHeld = isAnythingHeld(cache);
    const isForEntry = !isHeld && isEntryWaiting(cache, primary());
    // The notice stands until prices come, even if the books then show that nothing is held any more.
    const areMissed = isTold || isHeld || isForEntry;
    // The feed begins only when the instrument files are there, as do the positions.
    if (!haveMoved && !areMissed) silence = 0;
    // A sleep shortens the silence, but brings no prices.
    if (silence < (haveMoved && !isTold ? SILENCE_MS : START_MS)) {
      isTold = false;
      return notice.takeDown();
    }
    isTold = areMissed;
    const trouble = { what: 'no prices', idle: isForEntry ? 'timed entries' : undefined };
    if (isTold) notice.show(noticeOf(cache, primary(), trouble), accountLabel(primary()));
    // While the trader only looks at the prices, new lines are tried once: it may be a holiday.
    else silence = Math.min(silence, SILENCE_MS);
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

/**
 * After a lost line the trader may have closed at any of his brokers. Without an answer in time the last positions count.
 * A family account is asked only once, and only if it may hold anything: one without a session would never answer.
 */
const readBooks = async (cache: QueryClient, primary: BrokerAccount): Promise<void> => {
  const end = performance.now() + BOOKS_PATIENCE_MS;
  const isRead = ({ id }: BrokerAccount, patience: number) =>
    within(patience, readAccountBooks(cache, id)).catch(() => false);
  const accounts = mtmAccounts(primary, cache.getQueryData(brokerAccountsKey)?.data);
  const mayHold = (account: BrokerAccount) =>
    heldBy(cache, account).length > 0 || optionsOnTheirWay(cache, account.id).length > 0;
  const holding = accounts.filter((account) => account.id !== primary.id && mayHold(account));
  const family = Promise.all(holding.map((account) => isRead(account, FAMILY_PATIENCE_MS)));
  while (!(await isRead(primary, end - performance.now())) && performance.now() < end)
    await pause(READ_AGAIN_MS);
  await family;
};

/**
 * Tells the trader when his levels cannot act. A line can stay open and bring nothing, a feed may never have begun, and
 * a broker may not answer with his books. While no price moves and positions are open or a timed entry waits, a notice
 * stands and all lines are opened anew. The first prices after a lost line wait until the books are read.
 */
export const useSilenceWatch = (primary: BrokerAccount, atmPremium: () => number): void => {
  const cache = useQueryClient();
  const primaryNow = useEffectEvent(() => primary);
  useEffect(() => registerCatchUp('books', () => readBooks(cache, primaryNow())), [cache]);
  useEffect(watchForSleep, []);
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
