import type { QueryClient } from '@tanstack/react-query';
import { now, parseExpiryDate, readSymbol } from '../../model';
import { tellUntilClosed } from '../../ui/page';
import type { RuleList } from '../ruleLists';
import { selectionOf } from './heldPositions';

/** "NIFTY 11AUG2026". Nothing while no contract is selected. */
export const selectedContractName = (cache: QueryClient): string | undefined => {
  const { underlying, expiry } = selectionOf(cache);
  return underlying && expiry ? `${underlying} ${expiry}` : undefined;
};

/** What belongs to a contract; one that was stored without any belongs to that which is selected. */
interface OfContract {
  contract?: string;
}

export const isOfSelected = (cache: QueryClient, { contract }: OfContract): boolean =>
  contract === undefined || contract === selectedContractName(cache);

/** From the day after the expiry on. */
export const hasExpired = ({ contract }: OfContract): boolean => {
  const expiry = parseExpiryDate(readSymbol(contract ?? '').expiry);
  return expiry !== null && now() >= new Date(expiry).setHours(24, 0, 0, 0);
};

export const tellExpired = (title: string, { contract }: OfContract): void =>
  tellUntilClosed(`${title} has ended with its contract, ${contract}.`, 'warning');

/** The rules that trade the selected contract. Those whose contract is over end, each named. */
export const rulesInForce = <Rule extends OfContract>(
  cache: QueryClient,
  list: RuleList<Rule>,
  titleOf: (rule: Rule) => string,
): Rule[] => {
  const rules = list.read(cache);
  for (const rule of rules.filter(hasExpired)) tellExpired(titleOf(rule), rule);
  if (rules.some(hasExpired)) list.change(cache, hasExpired, () => null);
  return rules.filter((rule) => !hasExpired(rule) && isOfSelected(cache, rule));
};
