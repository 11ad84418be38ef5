import type { QueryClient } from '@tanstack/react-query';
import type { OrderLeg } from '../../execution';
import { forgetRefusal, refusalOf } from '../../execution/underway';
import { perPage } from '../../model';

/** A correction that was ordered and is due all the same: its broker has refused it. */
export interface RefusedCorrection {
  leg: OrderLeg;
  pause: number;
  /** On the page's clock. No automatic pass orders it before. */
  until: number;
}

/** Over by the next pass: often the broker was only asked too early, as for a sale before its hedge had filled. */
const FIRST_PAUSE_MS = 3000;
/** Margin comes back unheard. */
const LONGEST_PAUSE_MS = 300_000;

const orderedOn = perPage(() => new Map<number, RefusedCorrection[]>());

const orderedAt = (cache: QueryClient, accountId: number): RefusedCorrection[] =>
  orderedOn(cache).get(accountId) ?? [];

const ofOption =
  ({ tradingSymbol }: OrderLeg) =>
  (each: RefusedCorrection) =>
    each.leg.tradingSymbol === tradingSymbol;

const reasonOf = (cache: QueryClient, accountId: number, { action: side, tradingSymbol }: OrderLeg) =>
  refusalOf(cache, accountId, { side, tradingSymbol });

/** One that is not due any more, or not to the same extent, is forgotten, and so is one that its broker has not refused. */
export const refusedCorrections = (
  cache: QueryClient,
  accountId: number,
  due: readonly OrderLeg[],
): RefusedCorrection[] => {
  const isDue = ({ leg }: RefusedCorrection) =>
    reasonOf(cache, accountId, leg) !== undefined &&
    due.some(
      ({ tradingSymbol, action, netQuantity }) =>
        tradingSymbol === leg.tradingSymbol && action === leg.action && netQuantity === leg.netQuantity,
    );
  const refused = orderedAt(cache, accountId).filter(isDue);
  orderedOn(cache).set(accountId, refused);
  return refused;
};

/** The same one is ordered less and less often: in a market that stands still, orders stop. */
export const noteOrdered = (cache: QueryClient, accountId: number, legs: readonly OrderLeg[]): void => {
  const before = orderedAt(cache, accountId);
  for (const { action: side, tradingSymbol } of legs)
    forgetRefusal(cache, accountId, { side, tradingSymbol });
  const ordered = legs.map((leg) => {
    const last = before.find(ofOption(leg));
    const pause = last ? Math.min(LONGEST_PAUSE_MS, 2 * last.pause) : FIRST_PAUSE_MS;
    return { leg, pause, until: performance.now() + pause };
  });
  const others = before.filter(({ leg }) => !ordered.some(ofOption(leg)));
  orderedOn(cache).set(accountId, [...others, ...ordered]);
};

/** Why, in the broker's words. */
export const reasonOfRefusal = (
  cache: QueryClient,
  accountId: number,
  refused: readonly RefusedCorrection[],
): string | undefined => refused.map(({ leg }) => reasonOf(cache, accountId, leg)).find(Boolean);
