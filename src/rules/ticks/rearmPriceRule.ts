import type { QueryClient } from '@tanstack/react-query';
import type { InstrumentId, PriceRuleCode } from '../../model';
import { priceActionRuleKey, priceCheckRuleKey } from '../keys';

const armed = <Rule extends { isApplied?: boolean }>(rule: Rule | undefined): Rule | undefined =>
  rule?.isApplied ? { ...rule, isApplied: false } : undefined;

/** Lets a price rule that has fired do so again. */
export const rearmPriceRule = (cache: QueryClient, code: PriceRuleCode, instrumentId: InstrumentId): void => {
  if (code === 'PC') cache.setQueryData(priceCheckRuleKey(instrumentId), armed);
  else cache.setQueryData(priceActionRuleKey(instrumentId), armed);
};
