import { expect, it, vi } from 'vitest';
import { getInstrumentData } from './instrumentFiles';
import { greekFormat, IndexedInstruments, upstoxFormat, xtsFormat } from './instrumentList';
import { getExchangeDataByExchangeId, getExchangeId } from './instrumentLookups';

vi.mock('./instrumentFiles');

const xtsRow = {
  Name: 'NIFTY',
  ContractExpiration: '2025-07-17T14:30:00',
  StrikePrice: 24500,
  ExchangeSegment: 2,
  ExchangeInstrumentID: '123',
  displayName: 'NIFTY 17JUL2025 CE 24500',
};
vi.mocked(getInstrumentData).mockResolvedValue({
  weeklyInstruments: new IndexedInstruments(xtsFormat, [xtsRow]),
  upstoxInstruments: new IndexedInstruments(upstoxFormat),
  greekInstruments: new IndexedInstruments(greekFormat),
} as never);

it('gives the id of an option at a broker, or none', async () => {
  expect(await getExchangeId('NIFTY 17JUL2025 CE 24500')).toBe(123);
  expect(await getExchangeId('NIFTY 17JUL2025 CE 24500', 'another' as never)).toBe(123);
  expect(await getExchangeId('NIFTY 17JUL2025 CE 24500', 'Greek')).toBe(0);
  expect(await getExchangeId('NIFTY 17JUL2025 CE 24500', 'Upstox')).toBeUndefined();
});

it('gives the record of an id, as number or text', async () => {
  expect(await getExchangeDataByExchangeId(123)).toEqual(xtsRow);
  expect(await getExchangeDataByExchangeId('123')).toEqual(xtsRow);
  expect(await getExchangeDataByExchangeId(123, 'Greek')).toBeUndefined();
});
