import type { QueryClient } from '@tanstack/react-query';
import { brokerAccountsKey, setting, userSettingsKey } from '../../model';
import { paperAccount } from '../placement/decide/decideOrders';
import { takeUpOrders } from '../placement/underway/ordersOfLastPage';
import { followOrdersLeft } from '../placement/watch/ordersLeft';
import { nameStillOpen } from '../placement/watch/watchExit';
import { keptPaperOpen } from '../storedKeys';
import { type ActingLevel, takeUpExits } from './actingLevels';

/**
 * Goes on with what the last page has left under way: its orders, and what its accounts owe. To be called once the accounts
 * are known and before anything trades; a second call does nothing. `levelAt` finds the level or the rule that exits.
 */
export const goOnWithLastPage = (cache: QueryClient, levelAt: (place: object) => ActingLevel): void => {
  const isOnPaper = setting(cache.getQueryData(userSettingsKey), 'isPaperMode');
  // Paper orders are over at once. What is under way live waits for the next live page.
  if (!isOnPaper) takeUpOrders(cache);
  takeUpExits(cache, levelAt);
  if (isOnPaper) nameStillOpen(cache, [paperAccount], keptPaperOpen);
  else void followOrdersLeft(cache, cache.getQueryData(brokerAccountsKey)?.data ?? []);
};
