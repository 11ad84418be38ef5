import { afterEach, describe, expect, it } from 'vitest';
import { followClock } from '../clock';
import {
  defaultContractExpirations,
  filterExpiredContracts,
  getInstrumentDetails,
  getNearestExpiryKey,
} from './contracts';

const contract = (expiry: string, LotSize: number | string = 10, FreezeQty: number | string = 105) => ({
  expiry,
  LotSize,
  FreezeQty,
});
const itIs = (time: string) => followClock({ time: new Date(time).getTime(), at: Date.now(), rate: 0 });

afterEach(() => followClock());

describe('getInstrumentDetails', () => {
  const contracts = {
    NIFTY: [contract('2026-08-11T14:30:00', '65', '1801'), contract('2026-08-18T14:30:00', 0, 650)],
    SENSEX: [contract('2026-08-13', 0.001, -1000), contract('2026-08-20', 20, 1000)],
  };
  it.each([
    ['NIFTY', undefined, { LotSize: 65, FreezeQty: 1755, expiry: '2026-08-11T14:30:00' }],
    ['NIFTY', '2026-08-18T09:00:00', { LotSize: 65, FreezeQty: 650, expiry: '2026-08-18T14:30:00' }],
    ['NIFTY', '18AUG2026', { LotSize: 65, FreezeQty: 650, expiry: '2026-08-18T14:30:00' }],
    ['NIFTY', '2026-08-19', { LotSize: 65, FreezeQty: 1755, expiry: '2026-08-11T14:30:00' }],
    ['DIXON', undefined, { LotSize: 0, FreezeQty: 0, expiry: '' }],
    ['SENSEX', undefined, { LotSize: 0, FreezeQty: 0, expiry: '2026-08-13' }],
    ['SENSEX', '2026-08-20', { LotSize: 20, FreezeQty: 1000, expiry: '2026-08-20' }],
  ])('%s at %s', (underlying, expiry, details) => {
    expect(getInstrumentDetails(contracts, underlying, expiry)).toEqual(details);
  });
});

describe('getNearestExpiryKey', () => {
  it('counts a contract to the end of its last day', () => {
    const contracts = { NIFTY: [contract('2026-08-11T14:30:00'), contract('2026-08-18T14:30:00')] };
    itIs('2026-08-11T23:59:00');
    expect(getNearestExpiryKey(contracts)).toMatchObject({ key: 'NIFTY', expiry: '2026-08-11T14:30:00' });
    itIs('2026-08-12T00:00:00');
    expect(getNearestExpiryKey(contracts)).toMatchObject({ key: 'NIFTY', expiry: '2026-08-18T14:30:00' });
  });

  it.each([
    [['FINNIFTY', 'NIFTY'], 'NIFTY'],
    [['BANKNIFTY', 'SENSEX'], 'SENSEX'],
    [['SENSEX', 'BANKNIFTY'], 'SENSEX'],
    [['MIDCPNIFTY', 'FINNIFTY'], 'MIDCPNIFTY'],
    [['RELIANCE'], undefined],
  ])('of %s on one day takes %s', (underlyings, key) => {
    itIs('2026-08-01T10:00:00');
    const contracts = Object.fromEntries(
      underlyings.map((name) => [name, [contract('2026-08-11T14:30:00')]]),
    );
    expect(getNearestExpiryKey(contracts)?.key).toBe(key);
  });
});

describe('filterExpiredContracts', () => {
  it('keeps what expires today or later', () => {
    itIs('2026-08-11T18:00:00');
    const [yesterday, today] = [contract('2026-08-10T14:30:00'), contract('2026-08-11T14:30:00')];
    expect(filterExpiredContracts({ NIFTY: [yesterday, today], SENSEX: [yesterday] })).toEqual({
      NIFTY: [today],
      SENSEX: [],
    });
  });

  it('falls back on the built-in contracts', () => {
    itIs('2026-08-01T10:00:00');
    expect(filterExpiredContracts({})).toEqual(defaultContractExpirations);
    expect(filterExpiredContracts(null).NIFTY).toHaveLength(18);
    expect(filterExpiredContracts(null).SENSEX).toHaveLength(19);
  });
});
