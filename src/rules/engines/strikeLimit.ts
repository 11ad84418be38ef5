import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import type { OrderLeg } from '../../execution';
import { strikeLimitRefusal } from '../../execution/page';
import { perPage } from '../../model';
import { isPausing } from './ruleOrders';

/** By the name that a rule gives itself: the level at which the trader's own strike limit has refused its orders. */
const refusals = perPage(() => new Map<string, string>());

/**
 * Whether a rule has been refused at the level that its price has reached, if it has reached any. After the strike limit it
 * is tried again when the price has left that level once, after a broker in a while.
 */
export const isRefusedAt = (cache: QueryClient, rule: string, level: string | undefined): boolean => {
  const refused = refusals(cache);
  if (refused.get(rule) !== level) refused.delete(rule);
  return refused.has(rule) || isPausing(cache, rule);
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
  refusals(cache).set(rule, level);
  enqueueSnackbar(`${rule} is not carried out: ${refusal}`, { variant: 'error' });
  return true;
};
