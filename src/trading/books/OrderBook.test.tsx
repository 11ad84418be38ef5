// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { SnackbarProvider } from 'notistack';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { orderBookKey } from '../../execution';
import { useXtsOrderBook } from '../../execution/page';
import { sideOrdersOf } from '../../execution/underway';
import { brokerAccountsKey, positionsStoryKey } from '../../model';
import { OrderBook } from './OrderBook';

const flows = vi.hoisted(() => ({
  buy: vi.fn(),
  sell: vi.fn(),
  placeLegs: vi.fn(),
  modify: vi.fn(async () => {}),
  cancel: vi.fn(async () => {}),
  isPlacedAgain: false,
  store: { primaryBroker: { id: 1 }, positionBroker: { id: 1, brokerName: 'xts' } },
}));
vi.mock(import('../../model/page'), async (original) => ({
  ...(await original()),
  useInstrumentStoreContext: () => flows.store as never,
}));
vi.mock(import('../../execution/page'), async (original) => ({
  ...(await original()),
  useXtsOrderBook: vi.fn(),
  useCustomBuy: () => ({ mutate: flows.buy }) as never,
  useCustomSell: () => ({ mutate: flows.sell }) as never,
  useExitMultiplePositions: () => ({ mutate: flows.placeLegs }) as never,
}));
vi.mock(import('../../orderupdates/page'), async (original) => ({
  ...(await original()),
  useModifyOrder: () => ({ mutateAsync: flows.modify }) as never,
  useCancelOrder: () => ({ mutateAsync: flows.cancel }) as never,
  isPlacedAgain: () => flows.isPlacedAgain,
}));

vi.mock(import('../../shell/logging/page'), async (original) => ({
  ...(await original()),
  logInfo: vi.fn(),
}));

const CALL = 'NIFTY 11AUG2026 CE 24500';
const xtsRow = {
  TradingSymbol: CALL,
  AppOrderID: 1100000001,
  OrderType: 'Limit',
  OrderSide: 'SELL',
  OrderStatus: 'New',
  OrderQuantity: 130,
  LeavesQuantity: 130,
  OrderPrice: 101.5,
};
const paperRow = {
  tradingsymbol: CALL,
  order_id: 7,
  order_type: 'LIMIT',
  transaction_type: 'SELL',
  status: 'New',
  quantity: '130',
  price: '101.5',
};

const bookOf = (rows: object[]) =>
  vi.mocked(useXtsOrderBook).mockReturnValue({ data: { data: { result: rows, data: rows } } } as never);

let cache: QueryClient;
const Page = () => (
  <QueryClientProvider client={cache}>
    <SnackbarProvider>
      <OrderBook />
    </SnackbarProvider>
  </QueryClientProvider>
);
const open = (...rows: object[]) => {
  bookOf(rows);
  return render(<Page />);
};
const press = async (name: string | RegExp) => userEvent.click(await screen.findByLabelText(name));

beforeEach(() => {
  vi.clearAllMocks();
  cache = new QueryClient();
  flows.store = { primaryBroker: { id: 1 }, positionBroker: { id: 1, brokerName: 'xts' } };
  flows.isPlacedAgain = false;
});
afterEach(cleanup);

it('changes an open order once its new price makes sense', async () => {
  open(xtsRow);
  await press('Modify Order');
  screen.getByText(`SELL 130 ${CALL}`);
  const price = screen.getByLabelText('Limit Price');
  expect(price).toHaveProperty('value', '101.5');
  await userEvent.clear(price);
  await userEvent.click(screen.getByText('Save'));
  await screen.findByText('Please enter limit price');
  expect(flows.modify).not.toHaveBeenCalled();

  await userEvent.type(price, '102.5{Enter}');
  expect(flows.modify).toHaveBeenCalledExactlyOnceWith({
    modifiedOrder: expect.objectContaining({ appOrderID: 1100000001, modifiedLimitPrice: 102.5 }),
    broker: flows.store.positionBroker,
  });
  expect(screen.queryByRole('dialog')).toBeNull();
});

it('makes the price of an entry the trader’s own once he changes it', async () => {
  const sales = sideOrdersOf(cache, 1, CALL, 'SELL');
  sales.add({ quantity: 130 }).answered('1100000001');
  const report = { id: '1100000001', quantity: 130, unfilled: 130, limitPrice: 102.5 };
  expect(sales.day.ownPriceOf(report)).toBeUndefined();
  open(xtsRow);
  await press('Modify Order');
  await userEvent.click(screen.getByText('Save'));
  await waitFor(() => expect(sales.day.ownPriceOf(report)).toBe(102.5));
});

it('changes a paper order by placing it again under its id', async () => {
  flows.store = { primaryBroker: { id: -1 }, positionBroker: { id: -1, brokerName: 'PaperTrade' } };
  open(paperRow);
  await press('Modify Order');
  await userEvent.click(screen.getByText('Save'));
  expect(flows.modify).not.toHaveBeenCalled();
  expect(flows.sell).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ tradingSymbol: CALL, order_id: 7, orderQuantity: 130, limitPrice: 101.5 }),
  );
});

it.each([
  ['entry of the primary', 1, -65, 1, { isExit: false }],
  ['exit of a part', 1, 195, 1, { isExit: true }],
  ['exit of all that the primary holds', 1, 130, undefined, { isExit: true, isWhole: true }],
  ["family account's exit", 2, 130, 2, { isExit: true }],
])('places a failed %s again where it is missing', async (_, id, netQuantity, place, expected) => {
  flows.store = { primaryBroker: { id: 1 }, positionBroker: { id, brokerName: 'xts' } };
  cache.setQueryData(positionsStoryKey(id), { data: [{ tradingSymbol: CALL, netQuantity }] } as never);
  open({ ...xtsRow, OrderStatus: 'Rejected', LeavesQuantity: 0 });
  await press('Retry Order With 130 Quantity');
  await waitFor(() => expect(flows.placeLegs).toHaveBeenCalledOnce());
  const [order] = flows.placeLegs.mock.lastCall![0].orders;
  expect(order).toMatchObject({ tradingSymbol: CALL, action: 'SELL', netQuantity: 130, ...expected });
  expect(order?.positionBroker?.id).toBe(place);
});

it('places nothing at the second click of a double click, which may have cancelled the order', async () => {
  open({ ...xtsRow, OrderStatus: 'Cancelled' });
  const retry = await screen.findByLabelText(/^Retry/);
  for (const detail of [2, 1]) fireEvent.click(retry, { detail });
  await waitFor(() => expect(flows.placeLegs).toHaveBeenCalled());
  expect(flows.placeLegs).toHaveBeenCalledOnce();
});

it.each(['this', 'an earlier'])('only closes by quick presses on an exit of %s page', async (page) => {
  const exits = sideOrdersOf(cache, 1, CALL, 'SELL');
  if (page === 'this') exits.add({ quantity: 130, isExit: true }).answered('1100000001');
  exits.takeOff({ id: '1100000001', quantity: 130, unfilled: 130, state: 'rejected' });
  open({ ...xtsRow, OrderStatus: 'Rejected' });
  const retry = await screen.findByLabelText(/^Retry/);
  const press = (detail: number) => fireEvent.click(retry, { detail });
  const hold = (netQuantity: number) =>
    cache.setQueryData(positionsStoryKey(1), { data: [{ tradingSymbol: CALL, netQuantity }] } as never);
  hold(130);
  [1, 2].map(press);
  await waitFor(() => expect(flows.placeLegs).toHaveBeenCalledTimes(2));
  exits.add({ quantity: 130, isExit: true });
  press(3);
  hold(0);
  press(1);
  await waitFor(() => expect(flows.placeLegs).toHaveBeenCalledTimes(3));
  const placed = flows.placeLegs.mock.calls.map(([{ orders }]) => orders[0].isExit);
  expect(placed).toEqual([true, true, true]);
});

it('places an order that the program repeats only if it is an exit, which closes no more than is open', async () => {
  flows.isPlacedAgain = true;
  open({ ...xtsRow, OrderStatus: 'Rejected' });
  await press(/^Retry/);
  await screen.findByText(/^Nothing was sent/);
  expect(flows.placeLegs).not.toHaveBeenCalled();
  cache.setQueryData(positionsStoryKey(1), { data: [{ tradingSymbol: CALL, netQuantity: 130 }] } as never);
  await press(/^Retry/);
  await waitFor(() => expect(flows.placeLegs).toHaveBeenCalledOnce());
});

it('names the accounts whose copy of a cancelled or changed order still waits', async () => {
  const account = (id: number) => ({ id, tag: `T${id}`, brokerName: 'xts', copyTradeStatus: 1 });
  cache.setQueryData(brokerAccountsKey, { data: [1, 2, 3, 4, 5].map(account) } as never);
  const copy = { ...xtsRow, OrderUniqueIdentifier: 'PV' };
  const untagged = { ...xtsRow, OrderUniqueIdentifier: '' };
  const books = [copy, copy, { ...copy, OrderStatus: 'Filled' }, { ...copy, OrderSide: 'BUY' }, untagged];
  for (const [place, row] of books.entries())
    cache.setQueryData(orderBookKey(place + 1), { data: { result: [row] } });
  open(copy);
  await press('Cancel Order');
  await screen.findByText(
    `SELL ${CALL} was cancelled at the primary alone. Its copy still waits, and may fill, at: T2, T5`,
  );
  await press('Modify Order');
  await userEvent.click(screen.getByText('Save'));
  await screen.findByText(/was changed at the primary alone.* T2, T5$/);
  // A copy stays open when its account no longer copies.
  cache.setQueryData(brokerAccountsKey, { data: [] });
  const end = (id: number) => cache.setQueryData(orderBookKey(id), { data: { result: [] } });
  end(2);
  const shown = () => screen.queryAllByText(/Its copy still waits/).map(({ textContent }) => textContent);
  const atOne = expect.stringMatching(/may fill, at: T5$/);
  await vi.waitFor(() => expect(shown()).toEqual([atOne, atOne]));
  end(5);
  await vi.waitFor(() => expect(shown()).toEqual([]));
});

it('sends no order whose side is not known, and says so', async () => {
  open({ ...xtsRow, OrderStatus: 'Rejected', OrderSide: '?' });
  await press(/^Retry/);
  await screen.findByText(/^The order for NIFTY 11AUG2026 CE 24500 was not sent/);
  expect(flows.placeLegs).not.toHaveBeenCalled();
});

it.each([
  ['{"isError":true,"message":"400","errorData":{"description":"Order is filled"}}', 'Order is filled'],
  ['{"isError":true,"message":"400","errorData":{"message":"Too late"}}', 'Too late'],
  ['{"isError":true,"message":"400","errorData":{"errors":[{"message":"At Upstox"}]}}', 'At Upstox'],
  ['{"isError":true,"message":"Network Error"}', 'Network Error'],
  ['timed out', 'Something went wrong'],
])('says why an order could not be cancelled: %s', async (failure, notice) => {
  flows.cancel.mockRejectedValueOnce(new Error(`Error invoking remote method: ${failure}`));
  open(xtsRow);
  await press('Cancel Order');
  await screen.findByText(notice);
});

it('keeps the page that is shown when orders change', async () => {
  const rows = Array.from({ length: 45 }, (_, place) => ({ ...xtsRow, AppOrderID: place }));
  const { container, rerender } = open(...rows);
  const bar = () => container.textContent;
  await userEvent.click(await screen.findByRole('combobox'));
  await userEvent.click(screen.getByRole('option', { name: '20' }));
  await waitFor(() => expect(bar()).toContain('1 to 20 of 45'));
  await press('Next page');
  await waitFor(() => expect(bar()).toContain('21 to 40 of 45'));
  expect(bar()).toContain('Page 2 of 3');

  bookOf([...rows, { ...xtsRow, AppOrderID: 45 }]);
  rerender(<Page />);
  await waitFor(() => expect(bar()).toContain('21 to 40 of 46'));
});

it('moves no order under the pointer when a new one comes', async () => {
  const orders = ['A', 'B', 'C'].map((TradingSymbol, place) => {
    const OrderGeneratedDateTime = `2026-08-11T10:00:0${place}`;
    return { ...xtsRow, TradingSymbol, AppOrderID: place, OrderGeneratedDateTime };
  });
  const { rerender } = open(...orders.slice(0, 2));
  const shows = (symbols: string) =>
    waitFor(() => {
      const rows = [...symbols].map((_, place) => document.querySelector(`[row-index="${place}"]`));
      expect(rows.map((row) => row?.textContent?.charAt(0)).join('')).toBe(symbols);
    });
  await shows('BA');
  fireEvent.pointerMove(screen.getByText('A'));
  bookOf(orders);
  rerender(<Page />);
  await shows('BAC');
  fireEvent.pointerMove(document.body);
  await shows('CBA');
});
