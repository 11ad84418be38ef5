import { QueryClient } from '@tanstack/react-query';
import { expect, it } from 'vitest';
import { positionsStoryKey, primaryBrokerKey } from '../../model';
import { priceCheckRuleKey, ruleDescriptionsKey } from '../keys';
import { rearmPriceRule } from './rearmPriceRule';

it('arms a rule that has fired and lists it again, and brings back none that was deleted', () => {
  const cache = new QueryClient();
  const row = { instrumentId: 41, strikePrice: 24_500, derivativeType: 'CE', instrument: 'NIFTY' };
  cache.setQueryData(primaryBrokerKey, { id: 1 } as never);
  cache.setQueryData(positionsStoryKey(1), { data: [row as never] });
  cache.setQueryData(ruleDescriptionsKey, []);
  cache.setQueryData(priceCheckRuleKey(41), { target: '100', isApplied: true } as never);

  rearmPriceRule(cache, 'PA', 41);
  expect(cache.getQueryData(ruleDescriptionsKey)).toEqual([]);
  rearmPriceRule(cache, 'PC', 41);
  expect(cache.getQueryData(priceCheckRuleKey(41))).toEqual({ target: '100', isApplied: false });
  expect(cache.getQueryData(ruleDescriptionsKey)).toMatchObject([
    { desc: 'When LTP of 24500CE-NIFTY is greater than 100, move to 24550CE' },
  ]);
});
