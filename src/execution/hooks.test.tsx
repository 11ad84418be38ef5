// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, renderHook } from '@testing-library/react';
import { enqueueSnackbar } from 'notistack';
import type { ReactNode } from 'react';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { indexContractExpirationsKey, type PositionsStoryRow, positionsStoryKey } from '../model';
import {
  useAddAllPositions,
  useExitAddSelectedPosition,
  useExitAllPositions,
  useMatchPositions,
} from './bulk/bulkActionHooks';
import { useCustomBuy, useCustomSell, useExitMultiplePositions } from './flows/orderFlowHooks';
import { OrderLatencyProvider, useOrderLatency } from './flows/orderLatency';
import { createOrderPromises } from './placement/createOrderPromises';
import type { OrderTicket } from './records';
import { accountOf, CALL, marketOf, primaryAccount } from './testing/market';

vi.mock('notistack', () => ({ enqueueSnackbar: vi.fn() }));
vi.mock('./placement/createOrderPromises', () => ({ createOrderPromises: vi.fn() }));
vi.mock('../model/page', async (original) => ({
  ...(await original<object>()),
  getExchangeId: async () => 7,
  useInstrumentStoreContext: () => ({
    primaryBroker: primaryAccount(),
    positionBroker: accountOf(2),
    thirdPartyBroker: 'xts',
    strikePriceMapper: new Map([['24500CE', 45]]),
    instrumentName: 'NIFTY',
    instrumentExpiry: '2026-12-29T14:30:00',
  }),
  useOrderStoreContext: () => ({
    hedgeDistance: 500,
    instrumentFilters: { SENSEX: false },
    expiryFilters: {},
  }),
}));

const order = vi.mocked(createOrderPromises) as unknown as ReturnType<
  typeof vi.fn<(ticket: OrderTicket) => unknown[]>
>;
const tickets = () =>
  order.mock.calls.map(([{ orderSide, orderQuantity, tradingSymbol, positionBroker, isSingleOrder }]) =>
    [orderSide, orderQuantity, tradingSymbol, isSingleOrder ? `on ${positionBroker?.id} alone` : '']
      .join(' ')
      .trim(),
  );

let cache: QueryClient;
const wrapper = ({ children }: { children: ReactNode }) => (
  <QueryClientProvider client={cache}>
    <OrderLatencyProvider>{children}</OrderLatencyProvider>
  </QueryClientProvider>
);
const mount = <Value,>(hook: () => Value): Value => renderHook(hook, { wrapper }).result.current;

const row = (tradingSymbol: string, netQuantity: number) => {
  const [instrument, expiry, derivativeType, strikePrice] = tradingSymbol.split(' ');
  return { tradingSymbol, netQuantity, instrument, expiry, derivativeType, strikePrice, instrumentId: 45 };
};
const PUT = 'NIFTY 29DEC2026 PE 24000';
const HIDDEN = 'SENSEX 29DEC2026 PE 80000';

beforeEach(() => {
  order.mockReset().mockReturnValue([]);
  vi.mocked(enqueueSnackbar).mockReset();
  cache = new QueryClient();
  const contracts = marketOf().contracts;
  cache.setQueryData(indexContractExpirationsKey, { ...contracts, SENSEX: contracts.NIFTY! });
  const rows = [row(CALL, -130), row(PUT, 65), row(HIDDEN, 65)] as unknown as PositionsStoryRow[];
  cache.setQueryData(positionsStoryKey(1), { data: rows });
  cache.setQueryData(positionsStoryKey(3), { data: rows.slice(0, 1) });
});

describe('orders of the screens and rules', () => {
  it('take what is missing from the stores', async () => {
    const buy = mount(() => useCustomBuy('24500'));
    const sell = mount(() => useCustomSell('24500'));
    const legs = mount(useExitMultiplePositions);
    // No hedge is bought for a sale that nobody makes.
    order.mockReturnValue([{ brokerId: 3, execute: async () => ({}), drop: () => {} }]);
    await act(async () => {
      await buy.mutateAsync({
        strikePrice: 24_500,
        type: 'CE',
        exitQty: 65,
        limitPrice: '102.5',
        orderType: 'Limit',
      });
      await sell.mutateAsync({
        strikePrice: 24_500,
        type: 'CE',
        orderQuantity: 65,
        isHedge: true,
        isSingleOrder: true,
        interactiveBroker: accountOf(3),
      });
      await legs.mutateAsync({
        orders: [{ tradingSymbol: PUT, netQuantity: -65, action: 'BUY' }],
      });
    });
    expect(tickets()).toEqual([
      `BUY 65 ${CALL}`,
      `SELL 65 ${CALL} on 3 alone`,
      'BUY 65 NIFTY 29DEC2026 CE 25000 on 3 alone',
      `BUY 65 ${PUT}`,
    ]);
    expect(order.mock.calls[0]?.[0]).toMatchObject({
      instrumentID: 45,
      limitPrice: 102.5,
      orderType: 'Limit',
    });
  });
});

describe('bulk actions', () => {
  it('exit and add, with the filters of the screen where asked to', async () => {
    const exitAll = mount(useExitAllPositions);
    const addAll = mount(useAddAllPositions);
    const selected = mount(useExitAddSelectedPosition);
    const outcome = { result: { data: {} }, brokerAlias: 'xts', arrivedAt: 5 };
    order.mockReturnValue([{ brokerId: 1, execute: async () => outcome }]);
    const run = async (action: () => Promise<unknown>) => {
      order.mockClear();
      expect(await act(action)).toBe('successful');
      return tickets();
    };
    expect(await run(() => exitAll.mutateAsync({ isFilterPositions: true }))).toEqual([
      `BUY 130 ${CALL}`,
      `SELL 65 ${PUT}`,
    ]);
    expect(await run(() => addAll.mutateAsync({ addQty: 0.5, actionFilter: 'CE' }))).toEqual([
      `SELL 65 ${CALL}`,
    ]);
    expect(await run(() => selected.exit.mutateAsync({ tradingSymbols: [PUT] }))).toEqual([`SELL 65 ${PUT}`]);
    expect(order.mock.calls[0]?.[0].isExit).toBe(true);
    const units = { tradingSymbols: [PUT], addQty: 130, isPercentage: false };
    expect(await run(() => selected.add.mutateAsync(units))).toEqual([`BUY 130 ${PUT}`]);
    expect(order.mock.calls[0]?.[0].isExit).toBe(false);
    const safeExit = {
      forExitPositionBroker: accountOf(3),
      isExitSecondary: true,
      logContext: { message: 'Exit' },
    };
    expect(await run(() => exitAll.mutateAsync(safeExit))).toEqual([`BUY 130 ${CALL} on 3 alone`]);
    expect(order.mock.calls[0]?.[0]).toMatchObject({
      isExitSecondary: true,
      isExit: false,
      logContext: { message: 'Exit', positions: [{ tradingSymbol: CALL }] },
    });
  });

  it('match the shown positions to one size', async () => {
    const match = mount(useMatchPositions);
    const outcome = { result: { data: {} }, brokerAlias: 'xts', arrivedAt: 5 };
    const answers = (...outcomes: unknown[]) =>
      order.mockReturnValue(
        outcomes.map((one) => ({ brokerId: 1, brokerName: 'xts', execute: async () => one })),
      );
    for (const unsuccessful of [[], [outcome, null]]) {
      answers(...unsuccessful);
      await act(() => match.mutateAsync({ targetQty: 65 }));
      expect(enqueueSnackbar).not.toHaveBeenCalled();
    }
    order.mockClear();
    answers(outcome);
    await act(() => match.mutateAsync({ targetQty: 65 }));
    expect(tickets()).toEqual([`BUY 65 ${CALL}`]);
    expect(enqueueSnackbar).toHaveBeenCalledWith('Match orders placed successfully', { variant: 'success' });
  });

  it('say why nothing happens', async () => {
    const { exit } = mount(useExitAddSelectedPosition);
    const exitAll = mount(useExitAllPositions);
    expect(await act(() => exit.mutateAsync({ tradingSymbols: ['none'] }))).toBe('noop');
    expect(await act(() => exitAll.mutateAsync({ forExitPositionBroker: accountOf(4) }))).toBe('');
    order.mockImplementation(() => {
      throw new Error('broken');
    });
    vi.spyOn(console, 'error').mockReturnValue();
    expect(await act(() => exit.mutateAsync({}))).toBe('failed');
    expect(vi.mocked(enqueueSnackbar).mock.calls.map(([text]) => text)).toEqual([
      'No positions to exit',
      'Exit all positions failed.',
      'Exit positions failed.',
    ]);
  });
});

it('the latency store keeps the first time of an order', () => {
  const store = mount(useOrderLatency);
  store.setTimestamp('17', 5);
  store.setTimestamp('17', 9);
  expect(store.getTimestamp('17')).toBe(5);
  expect(store.getAllTimestamps()).toEqual({ 17: 5 });
  store.deleteTimestamp('17');
  expect(store.hasTimestamp('17')).toBe(false);
  vi.spyOn(console, 'error').mockReturnValue();
  expect(() => renderHook(useOrderLatency)).toThrow(
    'useOrderLatency must be used within an OrderLatencyProvider',
  );
});
