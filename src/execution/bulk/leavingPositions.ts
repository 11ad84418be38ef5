import type { QueryClient } from '@tanstack/react-query';
import type { PositionsStoryRow } from '../../model';

/** An exit that the positions do not show yet. */
interface Exit {
  /** What is left when it is done; without a sign. */
  rest: number;
  /** On the page's clock. */
  end: number;
  isAnswered: boolean;
}

/** Milliseconds that a fill may take to show in the positions: after the broker has answered, and in all. */
const AFTER_ANSWER = 4000;
const IN_ALL = 10_000;

/** By account and instrument. */
const exits = new WeakMap<QueryClient, Map<string, Exit>>();

type Position = Pick<PositionsStoryRow, 'instrumentId' | 'netQuantity'>;

const keyOf = (accountId: number, { instrumentId }: Position) => `${accountId} ${instrumentId}`;

/** Notes that so much of a position is on its way out. `answer` settles when the order has been answered. */
export const noteExit = (
  cache: QueryClient,
  accountId: number,
  position: Position,
  quantity: number,
  answer: Promise<unknown>,
): void => {
  const ofPage = exits.get(cache) ?? new Map<string, Exit>();
  exits.set(cache, ofPage);
  const key = keyOf(accountId, position);
  const earlier = isLeaving(cache, accountId, position) ? ofPage.get(key) : undefined;
  const size = earlier?.rest ?? Math.abs(position.netQuantity);
  const exit = { rest: Math.max(size - quantity, 0), end: performance.now() + IN_ALL, isAnswered: false };
  ofPage.set(key, exit);
  const onAnswer = () => {
    exit.isAnswered = true;
    exit.end = Math.min(exit.end, performance.now() + AFTER_ANSWER);
  };
  answer.then(onAnswer, onAnswer);
};

/**
 * Whether a position is larger on the page than it will be in a moment. Another exit, sized by what the page shows,
 * would turn it round.
 */
export const isLeaving = (cache: QueryClient, accountId: number, position: Position): boolean => {
  const exit = exits.get(cache)?.get(keyOf(accountId, position));
  return exit !== undefined && Math.abs(position.netQuantity) > exit.rest && performance.now() < exit.end;
};

/**
 * What the exits under way leave of a position, if there are any: the user's next one must not turn it round. An
 * answered exit no longer counts, for the broker may have refused it, and the user must be able to try again.
 */
export const sizeAfterExits = (
  cache: QueryClient,
  accountId: number,
  position: Position,
): number | undefined => {
  const exit = exits.get(cache)?.get(keyOf(accountId, position));
  return exit && !exit.isAnswered && isLeaving(cache, accountId, position) ? exit.rest : undefined;
};
