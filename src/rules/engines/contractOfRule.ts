import type { QueryClient } from '@tanstack/react-query';
import { contractOf, hasExpired, type PositionsStoryRow, type TradingSymbol } from '../../model';
import { tellUntilClosed } from '../../ui/page';
import type { RuleList } from '../ruleLists';
import type { RuleMark } from '../ruleMark';
import { selectionOf } from './heldPositions';

/** The selected contract, such as "NIFTY 11AUG2026"; nothing while none is selected. */
export const selectedContractName = (cache: QueryClient): string | undefined => {
  const { underlying, expiry } = selectionOf(cache);
  return underlying && expiry ? `${underlying} ${expiry}` : undefined;
};

/** Whether a rule or a level belongs to the selected contract. One that was stored without a contract does. */
export const isOfSelected = (cache: QueryClient, { contract }: { contract?: string }): boolean =>
  contract === undefined || contract === selectedContractName(cache);

/** The positions in the contract of a rule. One that was stored without a contract belongs to the selected one. */
export const rowsOfRule = (
  cache: QueryClient,
  { contract = selectedContractName(cache) }: { contract?: string },
  rows: readonly PositionsStoryRow[],
): PositionsStoryRow[] => rows.filter(({ tradingSymbol }) => contractOf(tradingSymbol) === contract);

/** `expired` is the contract, or an option of it; `left` are the options that the rule has watched, still open. */
export const tellExpired = (
  title: string,
  expired: TradingSymbol,
  left: readonly TradingSymbol[] = [],
): void => {
  const unwatched = left.length > 0 ? ` It watches ${left.join(', ')} no more.` : '';
  tellUntilClosed(`${title} has ended with its contract, ${contractOf(expired)}.${unwatched}`, 'warning');
};

/** The rules of one kind, and what is needed to end them with their contracts. */
export interface ExpiringRules<Rule> {
  list: RuleList<Rule>;
  /** How notices name a rule. */
  titleOf: (rule: Rule) => string;
  /** The rule's contracts, or options of them. It ends with the first that expires: the rest is another trade. */
  contractsOf: (rule: Rule) => readonly (string | undefined)[];
  /** The options that the rule has opened. */
  legsOf?: (rule: Rule) => readonly TradingSymbol[];
}

/** Ends and names the rules of which a contract has expired. One that owes its exit stands until that is paid. */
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

/** The entries that trade the selected contract. Entries whose contract has expired end here. */
export const entriesInForce = <Rule extends { id: string; contract?: string }>(
  cache: QueryClient,
  entries: Pick<ExpiringRules<Rule>, 'list' | 'titleOf'>,
): Rule[] => {
  endExpired(cache, { ...entries, contractsOf: ({ contract }) => [contract] });
  return entries.list.read(cache).filter((rule) => isOfSelected(cache, rule));
};
