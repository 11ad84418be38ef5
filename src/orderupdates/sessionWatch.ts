import { useEffect, useEffectEvent } from 'react';
import { loadOrderBook } from '../execution/page';
import { type ApiReply, catchErrors } from '../gateway';
import { createStandingNotice } from '../marketdata/page';
import { type BrokerAccount, streamAccountLabel, within } from '../model';
import { isNoData, rowsIn } from './brokerAnswers';
import { bookRows } from './orderRows/bookRows';

const LOOK_EVERY_MS = 60_000;
/** After the start, and to be sure of a refusal. */
const LOOK_SOON_MS = 5000;
const PATIENCE_MS = 10_000;

const ENDED =
  'the broker has ended the session, stop losses cannot act. Regenerate token or press (Ctrl + R)';

/** By account: has its session looked at now. */
const watches = new Map<number, () => void>();

/** For an order line that has heard of the session's end. */
export const doubtSession = (accountId: number): void => watches.get(accountId)?.();

/** Whether the broker refuses the account; nothing when he has not answered. */
const isRefused = async (account: BrokerAccount): Promise<boolean | undefined> => {
  let reply: ApiReply;
  try {
    reply = await within(PATIENCE_MS, loadOrderBook(account));
  } catch (failure) {
    const { statusCode = 0 } = catchErrors(failure);
    if (isNoData(failure)) return false;
    return statusCode >= 400 && statusCode < 500 ? true : undefined;
  }
  try {
    rowsIn(reply.data, (body) => bookRows(body, account.brokerName));
    return false;
  } catch {
    return true;
  }
};

const watchSession = (account: BrokerAccount): (() => void) => {
  const notice = createStandingNotice();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let refusals = 0;
  let isOver = false;
  const lookIn = (milliseconds: number) => {
    clearTimeout(timer);
    if (!isOver) timer = setTimeout(look, milliseconds);
  };
  const look = async () => {
    const refused = await isRefused(account);
    if (isOver) return;
    if (refused !== undefined) refusals = refused ? refusals + 1 : 0;
    if (refusals === 0) notice.takeDown();
    // A single one may mean that too much was asked in that second.
    if (refusals > 1) notice.show(ENDED, streamAccountLabel(account));
    lookIn(refusals > 0 ? LOOK_SOON_MS : LOOK_EVERY_MS);
  };
  const lookNow = () => lookIn(0);
  watches.set(account.id, lookNow);
  lookIn(LOOK_SOON_MS);
  return () => {
    isOver = true;
    clearTimeout(timer);
    notice.takeDown();
    if (watches.get(account.id) === lookNow) watches.delete(account.id);
  };
};

/** A broker can end a session at midday. The trader hears of it before an exit is refused. */
export const useSessionWatch = (account: BrokerAccount): void => {
  const watch = useEffectEvent(() => watchSession(account));
  // Without a session the order line tells.
  const session = !account.isPaperTrade && account.token?.interactive_token;
  useEffect(() => (session ? watch() : undefined), [session]);
};
