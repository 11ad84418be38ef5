// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { SnackbarProvider } from 'notistack';
import type { ReactNode } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import type { MultiplierEntry } from '../../execution/page';
import { type PositionsStoryRow, positionsStoryKey } from '../../model';
import { BulkMultiplierModal } from './BulkMultiplierModal';
import { TradingMultiplierCalc } from './TradingMultiplierCalc';

afterEach(cleanup);

const contracts = () => ({
  NIFTY: [{ expiry: '2026-08-11T14:30:00', LotSize: 65, FreezeQty: 1755 }],
  SENSEX: [{ expiry: '2026-08-13T14:30:00', LotSize: 20, FreezeQty: 1000 }],
});
const cache = new QueryClient();
const wrapper = ({ children }: { children: ReactNode }) => (
  <QueryClientProvider client={cache}>
    <SnackbarProvider>{children}</SnackbarProvider>
  </QueryClientProvider>
);
const text = () => screen.getByRole('dialog').textContent;
const type = (label: string, value: string) =>
  fireEvent.change(screen.getByLabelText(label), { target: { value } });
const button = (name: string) => screen.getByText<HTMLButtonElement>(name);

it('calculates from what is typed, which new properties leave alone', () => {
  const apply = vi.fn();
  const calculator = (initialPrimaryMargin: number) => (
    <TradingMultiplierCalc
      calcModalOpen
      setCalcModalOpen={() => {}}
      initialPrimaryMargin={initialPrimaryMargin}
      indexContractExpirations={contracts()}
      onApplyMultipliers={apply}
    />
  );
  const { rerender } = render(calculator(200_000), { wrapper });
  type('Secondary Margin (Child)', '100000');
  expect(text()).toContain('Ideal Capital Ratio: 0.5000 | Theoretical Max Qty for Secondary: 877.50');
  expect(text()).toContain('0.4815Fits 13 lots in Secondary account. Total Qty: 845');
  expect(text()).toContain('0.5185Fits 14 lots in Secondary account. Total Qty: 910');

  type('Lot Size', '135');
  rerender(calculator(1));
  expect(text()).toContain('Fits 6 lots in Secondary account');
  fireEvent.click(button('Apply Auto Multipliers'));
  expect(apply).toHaveBeenCalledWith({ multiplier: 0.5, nifty_multiplier: 0.4815, sensex_multiplier: 0.5 });
  type('Primary Margin (Master)', '');
  expect(button('Apply Auto Multipliers').disabled).toBe(true);
});

it('saves a row for each enabled family account, and stays open when that fails', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const brokers = [
    { id: 1, role: 'primary', total_margin: 200_000 },
    { id: 2, marketUserId: 'A', copyTradeStatus: 1, multiplier: 2, sensex_multiplier: 0 },
    {
      brokerDetails: { id: 3, interactiveUserId: 'B' },
      margins: { total: '100000.0' },
      nifty_multiplier: null,
    },
    { id: 4, copyTradeStatus: 0, status: 1 },
    { id: 5, status: 'closed' },
  ] as MultiplierEntry[];
  const held = { tradingSymbol: 'NIFTY 11AUG2026 CE 24500', netQuantity: -65 } as PositionsStoryRow;
  cache.setQueryData(positionsStoryKey(2), { data: [held] });
  const [onSave, onClose] = [vi.fn().mockRejectedValueOnce(new Error('refused')), vi.fn()];
  render(
    <BulkMultiplierModal open {...{ brokers, onSave, onClose }} indexContractExpirations={contracts()} />,
    { wrapper },
  );
  expect(text()).toContain('2 Enabled Secondary Brokers');

  type('Multiplier of A', '-1');
  expect(button('Confirm & Save All').disabled).toBe(true);
  type('Multiplier of A', '');
  expect(text()).toContain('Inherits base (0: nothing is copied)');
  expect(text()).toContain('Positions are open at A. With a multiplier of 0');
  fireEvent.click(screen.getByLabelText('Custom Nifty of A'));
  type('Nifty multiplier of A', '0');
  expect(button('Confirm & Save All').disabled).toBe(true);
  type('Nifty multiplier of A', '');
  fireEvent.click(button('Confirm & Save All'));
  expect(onSave).toHaveBeenLastCalledWith([
    { id: 2, multiplier: 0, nifty_multiplier: null, sensex_multiplier: null },
    { id: 3, multiplier: 0, nifty_multiplier: null, sensex_multiplier: null },
  ]);
  await screen.findByText('Confirm & Save All');
  expect(onClose).not.toHaveBeenCalled();

  fireEvent.click(button('Auto All Brokers (Sensex & Nifty)'));
  screen.getByText('The margins give no multiplier for A (Base, Nifty, Sensex): it stays as it was.');
  fireEvent.click(button('Confirm & Save All'));
  expect(onSave).toHaveBeenLastCalledWith([
    { id: 2, multiplier: 0, nifty_multiplier: null, sensex_multiplier: null },
    { id: 3, multiplier: 0.5, nifty_multiplier: 0.4815, sensex_multiplier: 0.5 },
  ]);
  await waitFor(() => expect(onClose).toHaveBeenCalled());
});

it('names each account as notices do, with its id at the broker, and leaves Nifty what it has', () => {
  const brokers = [
    { id: 1, role: 'primary', tag: 'Head', marketUserId: 'XTS1', total_margin: 10_000_000 },
    { id: 2, tag: 'Half', marketUserId: 'XTS2', multiplier: 0.5, total_margin: 300_000 },
    {
      id: 3,
      interactiveUserId: 'KOTAK1',
      marketUserId: '+919800000005',
      multiplier: 1,
      nifty_multiplier: 0.4,
    },
    { id: 4, interactiveUserId: 'ZERODHA1', multiplier: 1, total_margin: 5_000_000 },
  ] as MultiplierEntry[];
  const onSave = vi.fn();
  render(
    <BulkMultiplierModal
      open
      {...{ brokers, onSave, onClose: () => {} }}
      indexContractExpirations={contracts()}
    />,
    { wrapper },
  );
  expect(text()).toContain('Master: Head (XTS1)');
  type('Margin of KOTAK1 (+919800000005)', '300000');
  fireEvent.click(button('Auto All Brokers (Sensex & Nifty)'));
  screen.getByText('The margins give no multiplier for Half (Nifty), KOTAK1 (Nifty): it stays as it was.');
  fireEvent.click(button('Confirm & Save All'));
  expect(onSave).toHaveBeenCalledWith([
    { id: 2, multiplier: 0.5, nifty_multiplier: null, sensex_multiplier: 0.02 },
    { id: 3, multiplier: 0.02, nifty_multiplier: 0.4, sensex_multiplier: 0.02 },
    { id: 4, multiplier: 0.5, nifty_multiplier: 0.4815, sensex_multiplier: 0.5 },
  ]);
  expect(screen.getByText('Half (XTS2)')).toBeTruthy();
  expect(screen.getByText('ZERODHA1')).toBeTruthy();
});
