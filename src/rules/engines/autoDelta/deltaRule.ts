import type { QueryClient } from '@tanstack/react-query';
import { atmValuesKey } from '../../../marketdata';
import { inPaise } from '../../../model';
import { keepStored } from '../../../orderupdates/page';
import { autoDeltaRuleKey } from '../../keys';
import { type AutoDeltaRule, DELTA_CHECKS } from '../../records';
import { storedAutoDeltaRule } from '../../storedKeys';
import { selectionOf } from '../heldPositions';
import { tellPriceMissing } from '../optionPrices';
import { NEAR_ENOUGH } from './adjustments';

/** Null deletes the rule. */
export const writeAutoDeltaRule = (cache: QueryClient, rule: AutoDeltaRule | null): void => {
  cache.setQueryData(autoDeltaRuleKey, rule);
  keepStored<AutoDeltaRule | null>(storedAutoDeltaRule, rule);
};

/** The price of the selected underlying that the rule's band lies round. */
export const bandPriceOf = (cache: QueryClient, { checkMethod }: AutoDeltaRule): number | undefined => {
  const entry = cache.getQueryData(atmValuesKey)?.[selectionOf(cache).underlying];
  return checkMethod === DELTA_CHECKS.SPOT ? entry?.spotPrice : entry?.syntheticFuturesPrice;
};

const bandRound = (price: number, { fromDelta, fromDeltaPE }: AutoDeltaRule) => ({
  upperBound: inPaise(price + Number(fromDelta)),
  lowerBound: inPaise(price - Number(fromDeltaPE)),
});

/** Stores the values of the form as a new rule; answers whether it could. */
export const saveAutoDeltaRule = (cache: QueryClient, values: AutoDeltaRule): boolean => {
  const price = bandPriceOf(cache, values);
  const band =
    values.checkMethod === DELTA_CHECKS.DELTA
      ? { upperBound: 0, lowerBound: 0 }
      : price && bandRound(price, values);
  if (band) writeAutoDeltaRule(cache, { ...values, ...band, currentCount: 0, isNeedRecheck: false });
  else tellPriceMissing(values.checkMethod === DELTA_CHECKS.SPOT ? 'SPOT' : 'SYNT_FUT');
  return Boolean(band);
};

export const isTriggered = (rule: AutoDeltaRule, delta: number, price: number | undefined): boolean => {
  if (rule.checkMethod === DELTA_CHECKS.DELTA) {
    return delta > 0 ? delta > Number(rule.fromDelta) : delta < Number(rule.fromDeltaPE);
  }
  const { upperBound, lowerBound } = rule;
  return price && upperBound && lowerBound ? price > upperBound || price < lowerBound : false;
};

/** The rule after an execution that has missed its target by `miss` points of delta. */
export const executedRule = (rule: AutoDeltaRule, miss: number, price: number | undefined): AutoDeltaRule => {
  const counted = { ...rule, currentCount: (rule.currentCount ?? 0) + 1 };
  if (rule.checkMethod === DELTA_CHECKS.DELTA) return counted;
  const band = price && !rule.isNeedRecheck ? bandRound(price, rule) : {};
  return { ...counted, ...band, isNeedRecheck: Math.abs(miss) > NEAR_ENOUGH };
};
