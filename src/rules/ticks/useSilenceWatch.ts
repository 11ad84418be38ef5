import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { readAccountBooks } from '../../execution/page';
import { quoteKey } from '../../marketdata';
import { createStandingNotice, priceMoves, registerCatchUp, renewLines } from '../../marketdata/page';
import {
  accountLabel,
  type BrokerAccount,
  brokerAccountsKey,
  now,
  pause,
  primaryBrokerKey,
  takesPart,
  within,
} from '../../model';
import { storyOf } from '../engines/heldPositions';
import { mtmAccounts } from '../mtm/computeBrokerMtm';

/** An index moves every second. */
const SILENCE_MS = 15_000;
/** How long a page may have no prices, or an account no positions, before the trader is told. */
const START_MS = 4000;
/** On a holiday no new line helps: the waits between two renewals double up to this. */
const LONGEST_WAIT_MS = 240_000;
const LOOK_EVERY_MS = 1000;
const BOOKS_PATIENCE_MS = 3000;
const READ_AGAIN_MS = 300;
const OPENS = 9 * 60 + 15;
const CLOSES = 15 * 60 + 30;

const isMarketOpen = (): boolean => {
  const time = new Date(now());
  const minute = time.getHours() * 60 + time.getMinutes();
  return time.getDay() % 6 !== 0 && minute >= OPENS && minute < CLOSES;
};

const isAnythingHeld = (cache: QueryClient): boolean =>
  mtmAccounts(cache.getQueryData(primaryBrokerKey), cache.getQueryData(brokerAccountsKey)?.data).some(
    ({ id }) => storyOf(cache, id)?.some((row) => row.netQuantity !== 0),
  );

/** Looks once a second whether prices move that should. The last prices, which a new line sends again, are no move. */
const watchSilence = (cache: QueryClient, label: string): (() => void) => {
  const notice = createStandingNotice();
  const text = `${label}: no prices, stop losses cannot act. Press (Ctrl + R)`;
  let last = { moves: priceMoves(), clock: now() };
  let silentSince = performance.now();
  let renewsAfter = SILENCE_MS;

  const look = () => {
    const present = { moves: priceMoves(), clock: now() };
    const isSilent = present.moves === last.moves && present.clock !== last.clock && isMarketOpen();
    last = present;
    const isKnown = renewsAfter > SILENCE_MS;
    // A line that has been found silent stays so when the books show that nothing is held any more.
    if (!isSilent || !(isKnown || isAnythingHeld(cache))) {
      silentSince = performance.now();
      renewsAfter = SILENCE_MS;
      return notice.takeDown();
    }
    const silence = performance.now() - silentSince;
    if (silence >= (present.moves === 0 ? START_MS : SILENCE_MS) && !notice.isUp()) notice.show(text, label);
    if (silence < renewsAfter) return;
    renewsAfter += Math.min(renewsAfter, LONGEST_WAIT_MS);
    renewLines();
  };
  const timer = setInterval(look, LOOK_EVERY_MS);
  return () => {
    clearInterval(timer);
    notice.takeDown();
  };
};

/** What keeps the stop losses of a page from acting though prices come. */
const whatIsMissing = (cache: QueryClient, primary: BrokerAccount): string | undefined => {
  const accounts = mtmAccounts(primary, cache.getQueryData(brokerAccountsKey)?.data);
  const unread = accounts.filter(
    (account) => (account.id === primary.id || takesPart(account)) && !storyOf(cache, account.id),
  );
  if (unread.length > 0) return `${unread.map(accountLabel).join(', ')}: the positions cannot be read`;
  const unpriced = storyOf(cache, primary.id)?.filter(
    ({ netQuantity, instrumentId }) => netQuantity !== 0 && !cache.getQueryData(quoteKey(instrumentId)),
  );
  const symbols = unpriced?.map(({ tradingSymbol }) => tradingSymbol).join(', ');
  return symbols && `${accountLabel(primary)}: no price of ${symbols}`;
};

const watchWhatIsMissing = (cache: QueryClient, primary: BrokerAccount): (() => void) => {
  const notice = createStandingNotice();
  let missing: string | undefined;
  let since = 0;
  let isTold = false;
  const look = () => {
    const present = whatIsMissing(cache, primary);
    if (present !== missing) {
      if (!present) notice.takeDown();
      if (!missing) since = performance.now();
      [missing, isTold] = [present, false];
    }
    if (!missing || isTold || performance.now() - since < START_MS) return;
    isTold = true;
    notice.show(`${missing}, stop losses cannot act. Press (Ctrl + R)`, accountLabel(primary));
  };
  const timer = setInterval(look, LOOK_EVERY_MS);
  return () => {
    clearInterval(timer);
    notice.takeDown();
  };
};

/** The trader may have closed at his broker meanwhile. Without an answer in time the last known positions count. */
const readBooks = async (cache: QueryClient, accountId: number): Promise<void> => {
  const end = performance.now() + BOOKS_PATIENCE_MS;
  const isRead = () => within(end - performance.now(), readAccountBooks(cache, accountId)).catch(() => false);
  while (!(await isRead()) && performance.now() < end) await pause(READ_AGAIN_MS);
};

/**
 * A line can stay open and bring nothing, and a feed may never have begun. While positions are open and no price
 * moves, a notice stands and all lines are opened anew. The first prices after a lost line wait for the books.
 */
export const useSilenceWatch = (primary: BrokerAccount): void => {
  const cache = useQueryClient();
  useEffect(() => registerCatchUp(() => readBooks(cache, primary.id)), [cache, primary.id]);
  const label = accountLabel(primary);
  useEffect(() => watchSilence(cache, label), [cache, label]);
  useEffect(() => watchWhatIsMissing(cache, primary), [cache, primary]);
};
