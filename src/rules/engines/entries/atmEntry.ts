import { enqueueSnackbar } from 'notistack';
import { useState } from 'react';
import { useMultiBrokerInstrumentQuote, useSyntheticFuturesPrice } from '../../../marketdata/page';
import { now } from '../../../model';
import { useWhenChanged } from '../../../model/page';
import type { AtmEntryRule } from '../../records';
import { useAtmRules } from '../../ruleEntries';
import { atmEntryRules } from '../../ruleLists';
import { useAtmWatch } from '../atmLimits/atmPremium';
import { entriesInForce } from '../contractOfRule';
import { isKnown } from '../selectedContract';
import { useMarketPass } from '../useMarketPass';
import { type EntryStrikes, entryLegs, hasReachedEntry } from './entryLegs';
import {
  type EntryPage,
  entryMarketOf,
  isSellFirst,
  mayEnter,
  useEntryPage,
  watchedPrice,
} from './entryPage';
import { findEntryStrikes, tellFailedSearch, tellMissingLegs } from './entryStrikes';

const REST_AFTER_FAILURE_MS = 5000;

/** The ids of the rules whose strikes are being looked for, or that rest after a search that failed. */
type Searching = Set<string>;

interface Found {
  rule: AtmEntryRule;
  strikes: EntryStrikes;
}

const titleOf = ({ entryType, atmEntryPrice }: AtmEntryRule) => `${entryType} entry at ${atmEntryPrice}`;
const atmEntries = { list: atmEntryRules, titleOf };

const legsOf = (page: EntryPage, { rule, strikes }: Found) =>
  entryLegs(entryMarketOf(page), strikes, { ...rule, quantity: rule.quantity || 0 });

/** Takes the rule off the list, unless it was deleted, reset or saved anew during its search or has no leg. */
const take = (page: EntryPage, searching: Searching, rule: AtmEntryRule, strikes?: EntryStrikes): Found[] => {
  const { cache } = page.contract;
  const isUnchanged = (stored: AtmEntryRule) => JSON.stringify(stored) === JSON.stringify(rule);
  const isArmed = atmEntryRules.read(cache).some(isUnchanged);
  if (isArmed && !strikes) {
    tellFailedSearch(titleOf(rule));
    setTimeout(() => searching.delete(rule.id), REST_AFTER_FAILURE_MS);
    return [];
  }
  searching.delete(rule.id);
  if (!isArmed || !strikes || !(strikes.CE || strikes.PE)) return [];
  atmEntryRules.change(cache, isUnchanged, () => null);
  tellMissingLegs(titleOf(rule), rule, strikes);
  const found = { rule, strikes };
  return mayEnter(page, titleOf(rule), legsOf(page, found)) ? [found] : [];
};

const place = async (page: EntryPage, taken: Found[]): Promise<void> => {
  const orders = taken.flatMap((found) =>
    legsOf(page, found).map((leg) => ({ ...leg, rule: found.rule.id })),
  );
  const isSellFirstCheck = isSellFirst(page);
  const result = await page.send({
    orders,
    isSellFirstCheck,
    logContext: {
      atmRuleData: taken.map(({ rule }) => rule),
      currentAtmPrice: watchedPrice(page, 'ATM'),
      orders,
      message: 'ATM entry triggered order placed',
      executedAt: now(),
      isSellFirstCheck,
    },
  });
  if (result !== 'successful') return;
  for (const { rule } of taken) {
    enqueueSnackbar(`${rule.entryType} triggered and ${rule.orderSide} order placed`, { variant: 'success' });
  }
};

/** Takes no rule before all searches of the pass have ended, so that each rule sees what has happened meanwhile. */
export const runAtmPass = async (page: EntryPage, searching: Searching): Promise<void> => {
  const { contract } = page;
  const due = entriesInForce(contract.cache, atmEntries).filter(
    (rule) => !searching.has(rule.id) && hasReachedEntry(rule, watchedPrice(page, rule.entryType)),
  );
  // While the ATM strike moves, strikes would still be counted from the old one.
  if (due.length === 0 || !isKnown(contract) || !page.hasAtmSettled()) return;
  for (const { id } of due) searching.add(id);
  const strikes = await Promise.all(due.map((rule) => findEntryStrikes(rule, contract)));
  const taken = due.flatMap((rule, index) => take(page, searching, rule, strikes[index]));
  if (taken.length > 0) await place(page, taken);
};

export const useAtmRuleExecution = (): void => {
  const page = useEntryPage();
  const { contract } = page;
  const [searching] = useState<Searching>(() => new Set());
  const { data: rules } = useAtmRules();
  const { instrumentQuote: spot } = useMultiBrokerInstrumentQuote(contract.brokerKind, contract.underlying);
  const { data: synthetic } = useSyntheticFuturesPrice();

  useWhenChanged([rules], () =>
    atmEntryRules.change(
      contract.cache,
      (rule) => !rule?.atmEntryPrice,
      () => null,
    ),
  );
  const pass = () => runAtmPass(page, searching);
  useMarketPass('Error in the ATM entries:', pass, { watched: [spot, synthetic, isKnown(contract)] });
  useAtmWatch(() => void pass());
};
