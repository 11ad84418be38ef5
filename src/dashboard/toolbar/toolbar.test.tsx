// @vitest-environment jsdom
import { act, cleanup, fireEvent, screen } from '@testing-library/react';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { openDesktop } from '../../app/testing/desktop';
import { equilibriumPriceKey } from '../../marketdata';
import { type BrokerAccount, inUserOrder, type PositionsStoryRow, positionsStoryKey } from '../../model';
import { clearAllLocalStorageData } from '../../model/page';
import { PositionBrokerSelect } from '../PositionBrokerSelect';
import { openPage } from '../testing/openPage';
import { CasBox } from './CasBox';
import { ordersIn } from './OrderCount';
import { PayoffIcon } from './PayoffIcon';
import { ReconcileButton } from './ReconcileButton';

vi.mock('../../model/instruments/instrumentFiles', () => ({
  getInstrumentData: async () => ({ indexContractExpirations: {} }),
}));

let desktop: ReturnType<typeof openDesktop> | undefined;
afterEach(() => {
  cleanup();
  desktop?.close();
  clearAllLocalStorageData();
});

const account = (id: number, fields: Partial<BrokerAccount> = {}): Partial<BrokerAccount> => ({
  id,
  brokerName: 'xts',
  copyTradeStatus: 1,
  interactiveUserId: `USER${id}`,
  ...fields,
});

it.each([
  ['15:09:59', undefined, ''],
  ['15:10:00', undefined, 'CAS starts in: 10:00'],
  ['15:19:59', undefined, 'CAS starts in: 00:01'],
  ['15:20:00', undefined, ''],
  ['15:20:00', 24_510.5, 'IEP: 24510.5'],
])('at %s, with the equilibrium price %s, the closing session shows "%s"', async (time, iep, text) => {
  const { cache } = await openPage(
    <output>
      <CasBox />
    </output>,
    { time },
  );
  act(() => void cache.setQueryData(equilibriumPriceKey('NIFTY'), { iep }));
  await vi.waitFor(() => expect(screen.getByRole('status').textContent).toBe(text));
});

it.each([
  [undefined, 0],
  [{ data: [1, 2] }, 2],
  [{ data: { data: [1] } }, 1],
  [{ data: { result: [1, 2, 3] } }, 3],
  [{ data: { data: null } }, 0],
])('counts the orders in %j', (reply, count) => expect(ordersIn(reply)).toHaveLength(count));

it.each([
  ['[3, "1"]', [3, 1, 2]],
  ['no list', [1, 2, 3]],
  [undefined, [1, 2, 3]],
])('sorts the accounts by %s', (broker_sorting, ids) => {
  const accounts = [1, 2, 3].map((id) => account(id)) as BrokerAccount[];
  expect(inUserOrder(accounts, { broker_sorting }).map(({ id }) => id)).toEqual(ids);
});

it('opens the payoff of the open positions in a window of its own', async () => {
  desktop = openDesktop();
  const { cache } = await openPage(<PayoffIcon setOpen={vi.fn()} />, { accounts: [account(1)] });
  const button = screen.getByRole<HTMLButtonElement>('button', { name: 'Payoff Graph' });
  expect(button.disabled).toBe(true);
  const row = (netQuantity: number, strikePrice: string) =>
    ({
      netQuantity,
      strikePrice,
      derivativeType: 'CE',
      instrument: 'SENSEX',
      avgBuyPrice: 10,
      avgSellPrice: 20,
    }) as PositionsStoryRow;
  act(() => void cache.setQueryData(positionsStoryKey(1), { data: [row(0, '1'), row(-50, '80000')] }));
  await vi.waitFor(() => expect(button.disabled).toBe(false));
  fireEvent.click(button);
  const leg = {
    premium: 20,
    strikePrice: 80_000,
    qty: 50,
    type: 'CE',
    action: 'Sell',
    instrumentName: 'SENSEX',
  };
  expect(desktop.send).toHaveBeenCalledWith(
    'open-window-b',
    expect.objectContaining({ theme: 'light', instrument: 'SENSEX', positions: [leg] }),
  );
});

describe('the shown account', () => {
  it('is one of those that trade', async () => {
    const accounts = [
      account(1, { role: 'secondary' }),
      account(2, { copyTradeStatus: 0 }),
      account(3, { role: 'primary', tag: 'Mine' }),
    ];
    const { stores } = await openPage(<PositionBrokerSelect />, { accounts });
    fireEvent.mouseDown(screen.getByRole('combobox', { name: 'Broker' }));
    const choices = screen.getAllByRole('option');
    expect(choices.map(({ textContent }) => textContent)).toEqual(['Mine', 'USER1']);
    fireEvent.click(choices[1]!);
    expect(stores.instruments.positionBroker.id).toBe(1);
  });

  it('keeps its name when it is switched off, and says that its figures stand still', async () => {
    const accounts = [account(1, { role: 'primary' }), account(2, { copyTradeStatus: 0 })];
    const { stores } = await openPage(<PositionBrokerSelect />, { accounts });
    act(() => stores.instruments.setPositionBroker(accounts[1] as BrokerAccount));
    expect(screen.getByRole('combobox', { name: 'Off, not updated' }).textContent).toBe('USER2');
  });

  it('is not chosen on paper', async () => {
    await openPage(<PositionBrokerSelect />, { accounts: [account(1)], settings: { isPaperMode: 1 } });
    expect(screen.queryByRole('combobox')).toBeNull();
  });
});

it('counts down to the next reconcile while there is somebody to reconcile', async () => {
  const settings = { autoReconcile: 1 };
  await openPage(<ReconcileButton />, {
    settings,
    accounts: [account(1), account(2, { copyTradeStatus: 0 })],
  });
  expect(screen.getByRole('button').textContent).toBe('Reconcile');
  cleanup();
  await openPage(<ReconcileButton />, { settings, accounts: [account(1), account(2)] });
  expect(screen.getByRole('button').textContent).toBe('0Reconcile');
});
