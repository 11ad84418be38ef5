import type { QueryClient } from '@tanstack/react-query';
import type { CopyTerms } from '../../execution';
import { nameUnderWay } from '../../execution/underway';
import { accountLabel, type BrokerAccount } from '../../model';
import type { Holding } from '../../orderupdates';
import { uncopiedRows } from '../reconcile/corrections';
import { type ArmedKind, holdersAmong, isAnythingOpen, nameArmed } from './countArmed';

export const underWayText = (cache: QueryClient): string => {
  const underWay = nameUnderWay(cache);
  return underWay && `Orders and exits are still under way (${underWay}).`;
};

/** What a trader has to know before something ends that watches his positions; empty when nothing does. */
export const endingText = (cache: QueryClient, kinds?: readonly ArmedKind[]): string => {
  const armed = isAnythingOpen(cache) && nameArmed(cache, kinds);
  const sentences = [armed && `Positions are open, and this ends ${armed}.`, !kinds && underWayText(cache)];
  return sentences.filter(Boolean).join(' ');
};

export const accountNames = (accounts: readonly BrokerAccount[]): string =>
  new Intl.ListFormat('en-GB').format(accounts.map(accountLabel));

/** What the trader has to know before accounts are disabled or deleted; empty when none of them holds a position. */
export const leftOpenText = (cache: QueryClient, accounts: readonly BrokerAccount[]): string => {
  const holders = accountNames(holdersAmong(cache, accounts));
  return holders
    ? `Positions are open at ${holders}, and no stop loss, limit or exit will close them any more.`
    : '';
};

/** What the trader has to know before an account copies at other strikes; empty when it holds nothing. */
export const shiftText = (cache: QueryClient, account: BrokerAccount): string =>
  holdersAmong(cache, [account]).length > 0
    ? 'Positions are open here. At another shift the exits of the primary no longer find them, and a reconcile trades them over.'
    : '';

interface Copying {
  label: string;
  held: readonly Holding[];
  terms: CopyTerms;
}

/** What the trader has to know before accounts copy by these multipliers; empty when they copy all that they hold. */
export const uncopiedText = (accounts: readonly Copying[]): string => {
  const keeping = accounts.filter(({ held, terms }) => uncopiedRows(held, terms).length > 0);
  const names = new Intl.ListFormat('en-GB').format(keeping.map(({ label }) => label));
  return keeping.length > 0
    ? `Positions are open at ${names}. With a multiplier of 0, no stop loss, limit or exit of the primary closes them.`
    : '';
};
