// @vitest-environment jsdom
import { cleanup, fireEvent, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  storedHedgeDistance,
  storedInstrumentExpiry,
  storedInstrumentName,
  storedOrderQuantity,
} from '../../model';
import { clearAllLocalStorageData, getStoredValue, setLocalStorageData } from '../../model/page';
import { storedChurningRules } from '../../rules';
import { useChurningRuleExecution } from '../../rules/engines/premium/premiumEngine';
import { openPage } from '../testing/openPage';
import { useInstrumentLists } from '../useInstrumentLists';
import { useContractChoice } from './useContractChoice';

vi.mock('../../model/history/noticeHistory', () => ({ saveErrorNotification: vi.fn() }));
vi.mock('../../model/instruments/instrumentFiles', () => {
  const contract = (expiry: string, LotSize: number) => ({ expiry, LotSize, FreezeQty: 1800 });
  const contracts = {
    NIFTY: [contract('2035-08-21T14:30:00', 65), contract('2035-08-28T14:30:00', 65)],
    SENSEX: [contract('2035-08-23T00:00:00', 20), contract('2035-08-16T00:00:00', 20)],
  };
  const multiTradeInstruments = { rows: [{}] };
  return {
    getInstrumentData: async () => ({ indexContractExpirations: contracts, multiTradeInstruments }),
  };
});

beforeEach(clearAllLocalStorageData);
afterEach(cleanup);

const Choice = () => {
  useContractChoice();
  return null;
};

const stored = () =>
  [storedInstrumentName, storedInstrumentExpiry, storedHedgeDistance, storedOrderQuantity].map((entry) =>
    getStoredValue<unknown>(entry),
  );

it('a key chooses an underlying with its first contract, once though there are two bars', async () => {
  const { stores } = await openPage(
    <>
      <Choice />
      <Choice />
    </>,
    { settings: { lot_multiplier: 2 } },
  );
  expect(fireEvent.keyDown(window, { key: 'S', altKey: true })).toBe(false);
  const { instruments, orders } = stores;
  expect([instruments.instrumentName, instruments.instrumentExpiry]).toEqual([
    'SENSEX',
    '2035-08-16T00:00:00',
  ]);
  expect([orders.hedgeDistance, orders.orderQuantity]).toEqual([500, 40]);
  expect(stored()).toEqual(['SENSEX', '2035-08-16T00:00:00', 500, 40]);
});

const ChoiceBesideEngine = () => {
  useChurningRuleExecution();
  return <Choice />;
};

it('nothing changes while a rule is active, also one from before a reload', async () => {
  setLocalStorageData(storedInstrumentName, 'SENSEX');
  setLocalStorageData(storedChurningRules, [{ formData: [] }] as never);
  const { stores } = await openPage(<ChoiceBesideEngine />);
  fireEvent.keyDown(window, { key: 'n', altKey: true });
  await screen.findByText("You're not able to change instruments while rule is active");
  expect(stores.instruments.instrumentName).toBe('SENSEX');
});

const Lists = () => {
  useInstrumentLists();
  return null;
};

it.each([
  [null, 'SENSEX'],
  ['NIFTY', 'NIFTY'],
])('with %s stored, the day begins with %s', async (name, selected) => {
  setLocalStorageData(storedInstrumentName, name);
  const { stores } = await openPage(<Lists />);
  expect(stores.instruments.instrumentName).toBe(selected);
  expect(getStoredValue(storedInstrumentName)).toBe(selected);
});
