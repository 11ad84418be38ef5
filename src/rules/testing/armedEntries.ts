import type { QueryClient } from '@tanstack/react-query';
import { atmValuesKey } from '../../marketdata';
import { runAtmPass } from '../engines/entries/atmEntry';
import type { EntryPage } from '../engines/entries/entryPage';
import { runMultilegPass } from '../engines/entries/multilegEntry';
import { runTimePass } from '../engines/entries/timeEntry';
import { runPairPass } from '../engines/pair/pairEngine';
import { runPremiumPass } from '../engines/premium/premiumEngine';
import { premiumKinds } from '../engines/premium/premiumKinds';
import type { LegsPage } from '../engines/steps/legsPage';
import type { AtmEntryRule, MultilegRule, TimeBasedEntryRule } from '../records';
import { atmEntryRules, multilegRules, pairRules, timeBasedEntryRules } from '../ruleLists';
import { pairRuleOf, premiumLegOf, premiumRuleOf, stepMarket } from './steppingRules';

const RULES = 10;
const FAR = { atmEntryPrice: '9000', atmAmount: 200 };

const fail = () => {
  throw new Error('No entry is reached.');
};

/** Arms ten rules of each kind of entry, and one multi-leg rule, all far from firing. Returns a pass of each engine. */
export const armEntries = (cache: QueryClient): (() => void) => {
  cache.setQueryData(atmValuesKey, (values) => ({ ...stepMarket().atmValues, ...values }));
  const atmStrike = cache.getQueryData(atmValuesKey)!.NIFTY!.atmPrice!;
  multilegRules.add(cache, { id: '1', ...FAR } as MultilegRule);
  for (let place = 1; place <= RULES; place++) {
    const id = String(place);
    atmEntryRules.add(cache, { id, entryType: 'ATM', ...FAR } as AtmEntryRule);
    timeBasedEntryRules.add(cache, { id, time: '11:59:59 PM' } as TimeBasedEntryRule);
    pairRules.add(cache, pairRuleOf({ id, entryPrice: '9000' }));
    const formData = (['SELL', 'BUY'] as const).map((orderSide, leg) =>
      premiumLegOf({
        orderSide,
        instrumentId: 2 * place + leg,
        tradingSymbol: `NIFTY 11AUG2026 CE ${atmStrike}`,
      }),
    );
    for (const { list } of Object.values(premiumKinds))
      list.add(cache, premiumRuleOf({ formData, entryPrice: 9000 }));
  }

  const contract = { cache, underlying: 'NIFTY', expiry: '11AUG2026', atmStrike, interval: 50, lotSize: 65 };
  const entryPage: EntryPage = {
    contract: { ...contract, brokerKind: 'xts', fetchQuote: fail },
    atmPremium: () => 200,
    hasAtmSettled: () => true,
    isAtmOld: () => false,
    orderQuantity: 65,
    hedgeFlag: false,
    hedgeDistance: 0,
    send: fail,
  };
  const legsPage: LegsPage = {
    cache,
    brokerKind: 'xts',
    priceLegs: () => {},
    send: fail,
  };
  const searching = new Set<string>();
  // A pass that fires nothing and moves no leg has nothing to wait for.
  return () => {
    void runTimePass(entryPage);
    void runAtmPass(entryPage, searching);
    runMultilegPass(entryPage);
    runPairPass(legsPage);
    for (const kind of Object.values(premiumKinds)) void runPremiumPass(legsPage, kind);
  };
};
