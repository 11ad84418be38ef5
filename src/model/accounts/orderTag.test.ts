import { expect, it } from 'vitest';
import { nextRetryTag, readOrderTag, shortenOrderTag, withStopLossTag } from './orderTag';

it.each([
  ['PV', { isOwn: true, isStopLoss: false, retries: 0 }],
  ['PV R2', { isOwn: true, isStopLoss: false, retries: 2 }],
  [
    'PV PC 24500 R1',
    { isOwn: true, isStopLoss: false, retries: 1, priceRule: { code: 'PC', strike: 24500 } },
  ],
  ['PV SL', { isOwn: true, isStopLoss: true, retries: 0 }],
  ['PV SLA2', { isOwn: true, isStopLoss: true, retries: 0, shift: 2 }],
  ['PV SLC3 R1', { isOwn: true, isStopLoss: true, retries: 1, shift: -3 }],
  ['REGULAR', { isOwn: false, isStopLoss: false, retries: 0 }],
  [undefined, { isOwn: false, isStopLoss: false, retries: 0 }],
])('reads %s', (tag, meaning) => {
  expect(readOrderTag(tag)).toEqual(meaning);
});

it.each([
  ['PV', 'PV R1'],
  ['PV R1', 'PV R2'],
  ['PV PA 24500 R2', 'PV PA 24500 R3'],
  [undefined, 'PV R1'],
])('places %s again as %s', (tag, next) => {
  expect(nextRetryTag(tag)).toBe(next);
});

it('puts the stop-loss code into the second word', () => {
  expect(withStopLossTag('PV')).toBe('PV SL');
  expect(withStopLossTag('PV R1', 'SLA1')).toBe('PV SLA1');
  expect(withStopLossTag('PV SL R1', 'SLC1')).toBe('PV SLC1 R1');
  expect(withStopLossTag(undefined)).toBe('PV SL');
});

it.each([
  ['PV PC 24500 R1 ABCD', 'PV PC 24500 R1 ABCD'],
  ['PV PC 24500 R1 ABCDE', 'PV 24500 R1'],
  ['PV X AAAAAAAAAAA BBBBBBBBBBB', 'PV X AAAAAAAAAAA BBB'],
  ['ABCDEFGHIJKLMNOPQRSTUVW', ''],
  [undefined, ''],
])('shortens %s to %s', (tag, short) => {
  expect(shortenOrderTag(tag)).toBe(short);
});
