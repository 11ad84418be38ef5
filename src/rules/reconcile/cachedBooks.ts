import type { QueryClient } from '@tanstack/react-query';
import { type OrderLeg, orderBookKey } from '../../execution';
import {
  type BrokerAccount,
  indexContractExpirationsKey,
  PAPER_ACCOUNT_ID,
  positionsStoryKey,
  primaryBrokerKey,
  roundingOf,
  setting,
  userSettingsKey,
} from '../../model';
import type { BrokerRow, Holding } from '../../orderupdates';
import { hasPendingOrders, rowsOf, withHidden } from '../../orderupdates/page';
import { type Corrections, findCorrections, lotSizes } from './corrections';
import { familyAccounts, isTradingOnPaper } from './family';

/** All that the account holds; nothing while its positions are not known. */
export const cachedPositions = (
  cache: QueryClient,
  account: BrokerAccount,
): readonly Holding[] | undefined => {
  const story = cache.getQueryData(positionsStoryKey(account.id));
  return story && withHidden(cache, account, story.data);
};

export const cachedOrderBook = (
  cache: QueryClient,
  { id, brokerName }: BrokerAccount,
): BrokerRow[] | undefined => {
  const book = cache.getQueryData(orderBookKey(id));
  return book && rowsOf(book.data, brokerName);
};

export const correctionsOf = (
  cache: QueryClient,
  account: BrokerAccount,
  primary: readonly Holding[],
  held: readonly Holding[],
): Corrections =>
  findCorrections({
    primary,
    held,
    terms: account,
    lotSizeOf: lotSizes(cache.getQueryData(indexContractExpirationsKey)),
    rounding: roundingOf(cache.getQueryData(userSettingsKey)),
  });

/** Whether an automatic pass leaves alone the accounts that have pending orders. */
export const waitsForPendingOrders = (cache: QueryClient): boolean => {
  const settings = cache.getQueryData(userSettingsKey);
  return setting(settings, 'autoReconcile') && !setting(settings, 'autoPendingReconcile');
};

/** The corrections by the positions that the page knows. Where it knows none, a pass asks the broker. */
const knownCorrections = (
  cache: QueryClient,
  account: BrokerAccount,
  primary: BrokerAccount,
): Corrections => {
  const [expected = [], held = []] = [primary, account].map((one) => cachedPositions(cache, one));
  return correctionsOf(cache, account, expected, held);
};

/** The accounts that an automatic pass would trade if this one were the primary. It skips those that list nothing. */
export const outOfLineWith = (cache: QueryClient, primary: BrokerAccount): BrokerAccount[] =>
  familyAccounts(cache, primary.id).filter(
    (account) =>
      [account, primary].every((one) => cachedPositions(cache, one)?.length) &&
      knownCorrections(cache, account, primary).legs.length > 0,
  );

/** What is out of line at an account of the family or, for the primary, at any account of the family. */
export const outOfLineNow = (
  cache: QueryClient,
  accountId: number,
  part: 'legs' | 'amiss',
): (OrderLeg | string)[] => {
  const primary = cache.getQueryData(primaryBrokerKey);
  if (!primary || isTradingOnPaper(cache)) return [];
  const concerned = familyAccounts(cache, primary.id).filter(
    ({ id }) => id === accountId || primary.id === accountId,
  );
  return concerned.flatMap((account) => {
    try {
      const corrections = knownCorrections(cache, account, primary);
      return [...corrections[part], ...corrections.unsized];
    } catch (failure) {
      return String(failure);
    }
  });
};

/** What is out of line at an account by more than rounding. */
export const amissNow = (cache: QueryClient, accountId: number) => outOfLineNow(cache, accountId, 'amiss');

const isOutOfLine = (cache: QueryClient, account: BrokerAccount, primary: BrokerAccount): boolean => {
  if (knownCorrections(cache, account, primary).legs.length === 0) return false;
  if (!waitsForPendingOrders(cache)) return true;
  const book = cachedOrderBook(cache, account);
  return book !== undefined && !hasPendingOrders(cache, book, account.brokerName);
};

/** Whether, by what the page knows, an automatic pass would find something to correct. Shows nothing. */
export const needsReconcile = (cache: QueryClient): boolean => {
  const primary = cache.getQueryData(primaryBrokerKey);
  if (!primary || primary.id === PAPER_ACCOUNT_ID) return false;
  return familyAccounts(cache, primary.id).some((account) => {
    try {
      return isOutOfLine(cache, account, primary);
    } catch (failure) {
      console.error(`Failed to check reconcile for broker ${account.brokerName || account.id}:`, failure);
      return false;
    }
  });
};
