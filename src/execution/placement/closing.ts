import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { type BrokerAccount, pause, positionsStoryKey, within } from '../../model';
import type { OrderTicket } from '../records';
import { orderLabel, type ToBeFlat } from './decideOrders';
import { nameHeldBack, withdrawResting } from './occasions';
import type { OrderSum } from './orderSum';
import { readAccountBooks, type Side, sumOf } from './ordersOnTheirWay';
import { openingSide } from './ticket';

/** How long after the last answer the books tell what has become of an exit, and how long they may take. */
const BOOKS_DUE_MS = 4000;
const BOOKS_PATIENCE_MS = 6000;

/** What is known of the exits of an option that are to leave an account flat. */
interface Closing {
  /** Parts that wait for their occasion. */
  waiting: Set<Promise<unknown>>;
  isWatched: boolean;
  isInDoubt: boolean;
  keepsRest: boolean;
  /** When the last exit was decided, on the page's clock. What is ordered later is none of its business. */
  begunAt: number;
  /** What had been opened by then, in units, and what orders on their way were opening on the other side. */
  openedBefore: number;
  turning: number;
  /** What stood on the other side when the watch began. */
  opposite: number;
}

const closings = new WeakMap<OrderSum, Closing>();

const closingOf = (sum: OrderSum): Closing => {
  const closing = closings.get(sum) ?? {
    waiting: new Set(),
    isWatched: false,
    isInDoubt: false,
    keepsRest: true,
    begunAt: 0,
    openedBefore: 0,
    turning: 0,
    opposite: 0,
  };
  closings.set(sum, closing);
  return closing;
};

/** No account is named while a part of its exit is still to come. */
export const awaitPart = <Result>(sum: OrderSum, part: Promise<Result>): Promise<Result> => {
  const { waiting } = closingOf(sum);
  waiting.add(part);
  return part.finally(() => waiting.delete(part));
};

interface Option {
  cache: QueryClient;
  accountId: number;
  tradingSymbol: string;
  /** The side that closes. */
  side: Side;
}

const rowOf = ({ cache, accountId, tradingSymbol }: Option) =>
  cache.getQueryData(positionsStoryKey(accountId))?.data.find((row) => row.tradingSymbol === tradingSymbol);

/** All that has been opened today, as the story shows it. */
const openedToday = (option: Option): number =>
  rowOf(option)?.[option.side === 'BUY' ? 'closedSellQuantity' : 'closedBuyQuantity'] ?? 0;

/** In units, above 0 for what the exit is to close. */
const netOf = (option: Option): number =>
  (rowOf(option)?.netQuantity ?? 0) * (option.side === 'BUY' ? -1 : 1);

/** What an exit has left open, or turned round. */
const leftOpen = (
  option: Option,
  sum: OrderSum,
  { openedBefore, begunAt, turning, opposite, keepsRest }: Closing,
): 'open' | 'turned' | undefined => {
  const net = netOf(option);
  if (!keepsRest && net > Math.max(0, openedToday(option) - openedBefore)) return 'open';
  return -net > opposite + turning + sum.enteredSince(begunAt) ? 'turned' : undefined;
};

/** Until all exits of the option have ended and had the time to show. */
const settled = async (sum: OrderSum, closing: Closing): Promise<void> => {
  for (;;) {
    while (sum.left() > 0 || closing.waiting.size > 0)
      await Promise.allSettled([sum.ended(), ...closing.waiting]);
    const wait = Math.max(closing.begunAt, sum.answeredAt) + BOOKS_DUE_MS - performance.now();
    if (wait <= 0) return;
    await pause(wait);
  }
};

/** What rests at an account that holds nothing for it to close could only turn it round. */
const withdrawNeedless = async (option: Option, account: BrokerAccount, sum: OrderSum): Promise<void> => {
  const { cache, accountId, tradingSymbol, side } = option;
  const opening = side === 'BUY' ? 'SELL' : 'BUY';
  if (netOf(option) > 0 || sum.resting() === 0 || sumOf(cache, accountId, tradingSymbol, opening).left() > 0)
    return;
  if (!(await withdrawResting(cache, accountId, sum))) nameHeldBack({ account, tradingSymbol });
};

let notices = 0;

const outcomes = {
  open: 'may still be open',
  turned: 'has been turned round by an exit',
} as const;

/** What the exits of an option have left open or turned round, once all have ended. */
const outcomeOf = async (option: Option, account: BrokerAccount, sum: OrderSum, closing: Closing) => {
  let left: ReturnType<typeof leftOpen>;
  let begunAt: number;
  do {
    ({ begunAt } = closing);
    await settled(sum, closing);
    left = leftOpen(option, sum, closing);
    // On a sound day the story tells it, and no book is read.
    if (!left && !closing.isInDoubt && sum.resting() === 0) continue;
    const reading = within(BOOKS_PATIENCE_MS, readAccountBooks(option.cache, account.id));
    const isRead = await reading.catch(() => false);
    if (isRead) await withdrawNeedless(option, account, sum);
    left = isRead ? leftOpen(option, sum, closing) : (left ?? 'open');
    // Another exit may have come meanwhile.
  } while (begunAt !== closing.begunAt);
  return left;
};

/** After an exit that is to leave an account flat: an error notice names it, unless it is. */
export const nameUnlessFlat = async (
  ticket: OrderTicket,
  { account, tradingSymbol, isInDoubt, keepsRest = false, toCopy = 0 }: ToBeFlat,
): Promise<void> => {
  const { queryClient: cache } = ticket;
  const option = { cache, accountId: account.id, tradingSymbol, side: ticket.orderSide };
  const sum = sumOf(cache, account.id, tradingSymbol, option.side);
  const closing = closingOf(sum);
  const entries = sumOf(cache, account.id, tradingSymbol, openingSide(ticket));
  closing.begunAt = performance.now();
  closing.openedBefore = openedToday(option) + entries.left() + toCopy;
  closing.turning = sum.opening();
  closing.isInDoubt ||= isInDoubt;
  closing.keepsRest &&= keepsRest;
  if (closing.isWatched) return;
  closing.isWatched = true;
  closing.opposite = Math.max(0, -netOf(option));
  const left = await outcomeOf(option, account, sum, closing)
    .catch(() => 'open' as const)
    .finally(() => Object.assign(closing, { isWatched: false, isInDoubt: false, keepsRest: true }));
  if (!left) return;
  const brokerId = orderLabel(account);
  const notice = `${brokerId} : ${tradingSymbol} ${outcomes[left]}. Please check the order book.`;
  enqueueSnackbar(notice, { variant: 'error', brokerId, key: `still-open-${++notices}` });
};
