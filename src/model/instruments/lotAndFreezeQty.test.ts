import { expect, it } from 'vitest';
import { InstrumentFreezeQty } from '../index';
import { getLotAndFreezeQty } from './lotAndFreezeQty';

const contracts = (FreezeQty: number) => ({
  NIFTY: [{ expiry: '2026-08-11T14:30:00', LotSize: '65', FreezeQty }],
});

it('gives lot size and freeze quantity in whole lots', () => {
  expect(getLotAndFreezeQty('NIFTY', contracts(1801))).toEqual({ lotSize: 65, freezeQty: 1755 });
  expect(getLotAndFreezeQty('NIFTY', {})).toEqual({ lotSize: 65, freezeQty: 1755 });
  expect(getLotAndFreezeQty('DIXON', contracts(1801))).toEqual({ lotSize: 0, freezeQty: 0 });
});

it('takes the built-in limit for a contract without one', () => {
  const limit = Math.floor(InstrumentFreezeQty.NIFTY! / 65) * 65;
  expect(getLotAndFreezeQty('NIFTY', contracts(0))).toEqual({ lotSize: 65, freezeQty: limit });
});
