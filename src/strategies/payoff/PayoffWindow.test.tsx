// @vitest-environment jsdom
import { act, cleanup, render } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { PayoffLeg } from '../../shell/records';
import { PayoffWindow } from './PayoffWindow';

vi.mock('./LineGraph', () => ({ LineGraph: () => null }));

const call = (premium: number): PayoffLeg => ({
  action: 'Buy',
  type: 'CE',
  strikePrice: 24_500,
  qty: 10,
  premium,
  instrumentName: 'NIFTY',
});
let hear: (event: unknown, data: unknown) => void;
const push = (positions: PayoffLeg[]) =>
  act(() => hear({}, { positions, instrumentQuotes: { NIFTY: 24_000 } }));
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const shown = () => document.body.textContent;

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('ipcBridge', { on: (_: string, listener: typeof hear) => (hear = listener), off: vi.fn() });
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

it('follows the positions every five seconds, down to none', async () => {
  render(<PayoffWindow instrumentName="NIFTY" instrumentQuotes={{ NIFTY: 0 }} positions={[call(100)]} />);
  push([call(200), { ...call(50), instrumentName: 'SENSEX' }]);
  expect(shown()).toMatch(/Max-Profit :UnlimitedMax-Loss : -1000.00Break Even \(lower\) : 24600$/);
  await pass(5000);
  expect(shown()).toContain('Max-Loss : -2000.00Break Even (lower) : 24700 (2.92%)');
  push([]);
  await pass(5000);
  expect(shown()).toContain('Max-Profit :-Max-Loss : -Break Even (lower) : -');
});

it('keeps the legs of an order, and takes only the spot from a push', async () => {
  render(
    <PayoffWindow instrumentName="NIFTY" instrumentQuotes={{ NIFTY: 24_600 }} customOrders={[call(100)]} />,
  );
  push([call(200)]);
  await pass(5000);
  expect(shown()).toContain('Max-Loss : -1000.00Break Even (lower) : 24600 (2.50%)');
});
