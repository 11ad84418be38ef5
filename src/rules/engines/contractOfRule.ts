import type { QueryClient } from '@tanstack/react-query';
import { contractOf, hasExpired, type TradingSymbol } from '../../model';
import { tellUntilClosed } from '../../ui/page';
import type { RuleList } from '../ruleLists';
import type { RuleMark } from '../ruleMark';
import { selectionOf } from './heldPositions';

/** "NIFTY 11AUG2026". Nothing while no contract is selected. */
export const selectedContractName = (cache: QueryClient): string | undefined => {
  const { underlying, expiry } = selectionOf(cache);
  return underlying && expiry ? `${underlying} ${expiry}` : undefined;
};

/** What belongs to a contract; one that was stored without any belongs to that which is selected. */
export const isOfSelected = (cache: QueryClient, { contract }: { contract?: string }): boolean =>
  contract === undefined || contract === selectedContractName(cache);

/** `expired` is the contract, or an option of it; `left` are the options that it has watched and that are still open. */
export const tellExpired = (
  title: string,
  expired: TradingSymbol,
  left: readonly TradingSymbol[] = [],
): void => {
  const unwatched = left.length > 0 ? ` It watches ${left.join(', ')} no more.` : '';
  tellUntilClosed(`${title} has ended with its contract, ${contractOf(expired)}.${unwatched}`, 'warning');
};

/** Rules of one kind, and what has to be known of them to end them with their contracts. */
export interface ExpiringRules<Rule> {
  list: RuleList<Rule>;
  /** How notices name a rule. */
  titleOf: (rule: Rule) => string;
  /** Contracts, or options of them: without one of these the others are another trade. */
  contractsOf: (rule: Rule) => readonly (string | undefined)[];
  /** The options that it has opened. */
  legsOf?: (rule: Rule) => readonly TradingSymbol[];
}

/** Ends the rules of which the first contract is over, each by name. One that still owes its exit stands until that is paid. */
export const endExpired = <Rule extends { id?: string; mark?: RuleMark }>(
  cache: QueryClient,
  { list, titleOf, contractsOf, legsOf }: ExpiringRules<Rule>,
): void => {
  const endOf = (rule: Rule) => (rule.mark?.isExiting ? undefined : contractsOf(rule).find(hasExpired));
  const ended = list.read(cache).filter((rule) => endOf(rule));
  if (ended.length === 0) return;
  for (const rule of ended) {
    const left = legsOf?.(rule).filter((leg) => !hasExpired(leg));
    tellExpired(titleOf(rule), endOf(rule)!, left);
  }
  list.change(
    cache,
    (rule) => endOf(rule) !== undefined,
    () => null,
  );
};

/** The entries that trade the selected contract. Those whose contract is over end. */
export const entriesInForce = <Rule extends { id: string; contract?: string }>(
  cache: QueryClient,
  entries: Pick<ExpiringRules<Rule>, 'list' | 'titleOf'>,
): Rule[] => {
  endExpired(cache, { ...entries, contractsOf: ({ contract }) => [contract] });
  return entries.list.read(cache).filter((rule) => isOfSelected(cache, rule));
};
