import type { QueryClient } from '@tanstack/react-query';
import type { OrderLeg } from '../../execution';
import { forgetRefusal, refusalOf } from '../../execution/underway';
import { perPage } from '../../model';

/** A correction that was ordered and is still due, because its broker has refused it. */
export interface RefusedCorrection {
  leg: OrderLeg;
  pause: number;
  /** On the page's clock. No automatic pass orders the correction before then. */
  until: number;
}

/** Over by the next pass: often the broker was only asked too early, as for a sale before its hedge had filled. */
const FIRST_PAUSE_MS = 3000;
/** The longest pause. Orders are still tried now and then, since nothing tells when margin is free again. */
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

/** The corrections that the broker has refused and that are still due in the same size. All others are forgotten. */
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

/** The same correction is ordered less and less often: in a market that stands still, orders stop. */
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

/** Why the broker has refused the corrections, in its own words. */
export const reasonOfRefusal = (
  cache: QueryClient,
  accountId: number,
  refused: readonly RefusedCorrection[],
): string | undefined => refused.map(({ leg }) => reasonOf(cache, accountId, leg)).find(Boolean);
