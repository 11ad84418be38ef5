import { useEffect, useEffectEvent } from 'react';
import { isBeingLoggedIn, isLoggedInByReload, loadOrderBook, refusedLoginOf } from '../execution/page';
import { type ApiReply, isRefusal } from '../gateway';
import { createStandingNotice, onLostLine } from '../marketdata/page';
import { type BrokerAccount, streamAccountLabel, takesPart, within } from '../model';
import { onAnswer } from '../shell/gateway/page';
import { isNoData, rowsIn } from './brokerAnswers';
import { bookRows } from './orderRows/bookRows';

const LOOK_EVERY_MS = 60_000;
/** The pause after the start, and before a refusal is confirmed. */
const LOOK_SOON_MS = 5000;
const PATIENCE_MS = 10_000;

const endedText = (account: BrokerAccount): string => {
  const refusal = refusedLoginOf(account);
  const deed = refusal ? `refused the login (${refusal})` : 'ended the session';
  const reload = isLoggedInByReload(account) ? ' or press (Ctrl + R)' : '';
  const advice = isBeingLoggedIn(account)
    ? 'The next one is being opened, please wait'
    : `Regenerate token${reload}`;
  return `the broker has ${deed}, stop losses cannot act. ${advice}`;
};

/** Whether the broker refuses the account; nothing when he has not answered. */
export const isSessionRefused = async (account: BrokerAccount): Promise<boolean | undefined> => {
  let reply: ApiReply;
  try {
    reply = await within(PATIENCE_MS, loadOrderBook(account));
  } catch (failure) {
    return isNoData(failure) ? false : isRefusal(failure) || undefined;
  }
  try {
    rowsIn(reply.data, (body) => bookRows(body, account.brokerName));
    return false;
  } catch {
    return true;
  }
};

const watchSession = (account: BrokerAccount): (() => void) => {
  const notice = createStandingNotice('session');
  let timer: ReturnType<typeof setTimeout> | undefined;
  let refusals = 0;
  let isLooking = false;
  /** When the last look ended, on the page's clock. */
  let lookedAt = 0;
  let hasAnswered = false;
  let hasLostLine = false;
  let isOver = false;
  const look = async () => {
    isLooking = true;
    hasAnswered = false;
    hasLostLine = false;
    const refused = await isSessionRefused(account);
    isLooking = false;
    lookedAt = performance.now();
    if (isOver) return;
    if (refused !== undefined) refusals = refused ? refusals + 1 : 0;
    if (refusals === 0) notice.takeDown();
    // A single refusal may only mean that the broker was asked too much in that second.
    if (refusals > 1) notice.show(endedText(account), streamAccountLabel(account));
    const mayChangeSoon = refusals > 0 ? hasAnswered || isBeingLoggedIn(account) : hasLostLine;
    lookIn(refusals === 1 || mayChangeSoon ? LOOK_SOON_MS : LOOK_EVERY_MS);
  };
  const lookIn = (milliseconds: number) => {
    clearTimeout(timer);
    timer = setTimeout(look, milliseconds);
  };
  // A lost line may mean that the session has ended: its broker then ends all lines, and refuses new ones.
  const stopListening = onLostLine((accountId) => {
    if (accountId !== account.id || refusals > 0) return;
    // The look that is under way may have asked just before the session ended.
    hasLostLine = true;
    if (!isLooking) lookIn(0);
  });
  // If the broker answers any other request than the one for the order book, the session may be there again. The answer
  // may also be a refusal, and many may come at once, so the next look keeps its pause.
  const stopHearing = onAnswer((accountId, request) => {
    if (accountId !== account.id || request === 'fetchXtsOrderBook') return;
    hasAnswered = true;
    if (!isLooking && refusals > 1) lookIn(Math.max(0, lookedAt + LOOK_SOON_MS - performance.now()));
  });
  lookIn(LOOK_SOON_MS);
  return () => {
    isOver = true;
    stopListening();
    stopHearing();
    clearTimeout(timer);
    notice.takeDown();
  };
};

/** Tells the trader if a broker has ended the session, which may happen at midday, before an exit is refused. */
export const useSessionWatch = (account: BrokerAccount): void => {
  const watch = useEffectEvent(() => watchSession(account));
  // If there is no session, the order line says so. An account that takes no part gets no new session.
  const session = takesPart(account) && !account.isPaperTrade && account.token?.interactive_token;
  useEffect(() => (session ? watch() : undefined), [session]);
};
