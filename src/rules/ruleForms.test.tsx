// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { render } from '@testing-library/react';
import { expect, it } from 'vitest';
import { quoteKey } from '../marketdata';
import { PriceDiffLabel } from './display/PriceDiffLabel';
import { mergeStraddleRule, mergeStrangleRule } from './mergeRules';

it.each([
  ['Net', 110, ' (10.00)'],
  ['Percentage', 110, ' (10.00%)'],
  ['Net', undefined, ' (100.00)'],
  ['Percentage', undefined, ''],
])('shows the %s difference of %s and 100 as "%s"', (diffType, call, text) => {
  const cache = new QueryClient();
  cache.setQueryData(quoteKey(1), call);
  cache.setQueryData(quoteKey(2), 100);
  const { container } = render(
    <QueryClientProvider client={cache}>
      <PriceDiffLabel ceInstrumentId={1} peInstrumentId={2} diffType={diffType} />
    </QueryClientProvider>,
  );
  expect(container.textContent).toBe(text);
});

it('changes the rule of the same strikes in place and adds others', () => {
  const first = { strike: '24500-NIFTY', upperBound: 1 } as never;
  const second = { strike: '24600-NIFTY' } as never;
  const values = { upperBound: 2 } as never;
  expect(mergeStraddleRule({ rollingStraddleStrike: '24500-NIFTY' }, [first, second], values)).toEqual([
    { strike: '24500-NIFTY', upperBound: 2 },
    second,
  ]);
  expect(mergeStraddleRule({ rollingStraddleStrike: '24700-NIFTY' }, [second], values)).toEqual([
    second,
    { strike: '24700-NIFTY', upperBound: 2 },
  ]);
  const strangle = { ceStrike: 'a', peStrike: 'b' } as never;
  const form = { ceRollingStrangleStrike: 'a', peRollingStrangleStrike: 'c' };
  expect(mergeStrangleRule(form, [strangle], values)).toEqual([
    strangle,
    { ceStrike: 'a', peStrike: 'c', upperBound: 2 },
  ]);
});
