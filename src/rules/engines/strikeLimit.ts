import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import type { OrderLeg } from '../../execution';
import { strikeLimitRefusal } from '../../execution/page';

/** By the name that a rule gives itself: the level at which the trader's own strike limit has refused its orders. */
const pages = new WeakMap<QueryClient, Map<string, string>>();

/**
 * Whether the strike limit has refused a rule at the level that its price has reached, if it has reached any. When the
 * price has left that level once, the rule is tried again.
 */
export const isRefusedAt = (cache: QueryClient, rule: string, level: string | undefined): boolean => {
  const refused = pages.get(cache);
  if (!refused?.has(rule)) return false;
  if (refused.get(rule) !== level) refused.delete(rule);
  return refused.has(rule);
};

/**
 * Asked before a rule acts: where the strike limit refuses one of its legs, the others alone would be another trade.
 * Then none is sent, one notice says so, and the rule has not executed.
 */
export const isOverStrikeLimit = (
  cache: QueryClient,
  rule: string,
  level: string,
  orders: readonly OrderLeg[],
): boolean => {
  const refusal = strikeLimitRefusal(cache, orders);
  if (!refusal) return false;
  pages.set(cache, (pages.get(cache) ?? new Map()).set(rule, level));
  enqueueSnackbar(`${rule} is not carried out: ${refusal}`, { variant: 'error' });
  return true;
};
