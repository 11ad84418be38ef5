import { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { expect, it, vi } from 'vitest';
import { positionsStoryKey, primaryBrokerKey, userSettingsKey } from '../../model';
import { sideOrdersOf } from '../placement/underway/accountOrders';
import { mayHoldUnseen } from '../placement/watch/mayHoldUnseen';
import type { OrderExecutor, OrderLeg } from '../records';
import { CALL, primaryAccount } from '../testing/market';
import { runRoll } from './runRoll';

vi.mock('notistack', () => ({ enqueueSnackbar: vi.fn() }));
vi.mock('../placement/watch/mayHoldUnseen', () => ({ mayHoldUnseen: vi.fn() }));

const NEXT = CALL.replace('24500', '24550');

it('names together who had nothing to buy back, and apart who should have had it', async () => {
  const cache = new QueryClient();
  cache.setQueryData(primaryBrokerKey, primaryAccount());
  vi.mocked(mayHoldUnseen).mockImplementation(async (_, { accountId }) => accountId > 4);
  const orderOf = (tradingSymbol: string) => (brokerId: number) =>
    ({
      brokerId,
      label: `T${brokerId}`,
      tradingSymbol,
      quantity: brokerId === 3 ? 130 : 65,
      execute: async () => ({ result: { data: {} } }),
      drop: () => {},
    }) as OrderExecutor;
  const leg = { tradingSymbol: CALL, action: 'BUY', netQuantity: 65 } as OrderLeg;
  await runRoll({
    cache,
    setTimestamp: () => {},
    buys: [{ leg, orders: [1].map(orderOf(CALL)) }],
    makeSells: () => [[1, 2, 3, 4, 5, 6].map(orderOf(NEXT))],
    sold: [leg],
  });
  const told = () =>
    vi.mocked(enqueueSnackbar).mock.calls.map(([text, options]) => [options?.variant, String(text)]);
  const notSold = 'not sold, because nothing was left to buy back there.';
  await vi.waitFor(() =>
    expect(told()).toEqual([
      ['error', `T5 : 65 ${NEXT} ${notSold}`],
      ['error', `T6 : 65 ${NEXT} ${notSold}`],
      ['info', `T2, T4 : 65 ${NEXT}; T3 : 130 ${NEXT} ${notSold}`],
    ]),
  );
});

it('sells no more than has been bought, also where the legs form no pairs', async () => {
  const cache = new QueryClient();
  cache.setQueryData(primaryBrokerKey, primaryAccount());
  cache.setQueryData(userSettingsKey, { retryOrder: 0 } as never);
  cache.setQueryData(positionsStoryKey(1), { data: [] });
  const sold: string[] = [];
  const orderOf = (tradingSymbol: string, lots: number) => {
    const order = { brokerId: 1, label: 'T1', tradingSymbol, quantity: lots * 65, drop: () => {} };
    return Object.assign(order, {
      cutTo: (units: number) => void Object.assign(order, { quantity: units }),
      execute: async () => {
        sold.push(`${order.quantity} ${tradingSymbol}`);
        return { result: { data: {} } };
      },
    }) as unknown as OrderExecutor;
  };
  const buys = sideOrdersOf(cache, 1, CALL, 'BUY');
  const isCutShort = async () => {
    const buy = buys.add({ quantity: 195, isExit: true });
    buy.answered('7');
    buys.takeOff({ id: '7', quantity: 195, unfilled: 130 });
    cache.setQueryData(positionsStoryKey(1), {
      data: [{ tradingSymbol: CALL, closedBuyQuantity: 65 }],
    } as never);
    return { result: { data: {} } };
  };
  const leg = { tradingSymbol: CALL, action: 'BUY', netQuantity: 195 } as OrderLeg;
  await runRoll({
    cache,
    setTimestamp: () => {},
    buys: [
      {
        leg,
        orders: [{ ...orderOf(CALL, 3), execute: isCutShort, isRejected: () => true } as OrderExecutor],
      },
    ],
    // The neighbouring leg moves as well: what is closed and opened at its old strike comes to one order.
    makeSells: () => [[orderOf(NEXT, 2)], [orderOf(CALL.replace('24500', '24600'), 1)]],
    sold: [leg, leg],
  });
  expect(sold).toEqual([`65 ${NEXT}`]);
});

it('sells the put of a straddle anew also where its call cannot be bought back', async () => {
  const cache = new QueryClient();
  cache.setQueryData(primaryBrokerKey, primaryAccount());
  const taken: string[] = [];
  const legOf = (tradingSymbol: string) => ({ tradingSymbol }) as OrderLeg;
  const ordersOf = (tradingSymbol: string) => {
    const execute = async () => {
      if (tradingSymbol === CALL) return null;
      taken.push(tradingSymbol);
      return { result: { data: {} } };
    };
    return [
      { brokerId: 1, tradingSymbol, quantity: 65, execute, drop: () => {} } as unknown as OrderExecutor,
    ];
  };
  const [put, nextPut] = [CALL, NEXT].map((call) => call.replace('CE', 'PE')) as [string, string];
  await runRoll({
    cache,
    setTimestamp: () => {},
    buys: [CALL, put].map((option) => ({ leg: legOf(option), orders: ordersOf(option) })),
    makeSells: () => [NEXT, nextPut].map(ordersOf),
    sold: [NEXT, nextPut].map(legOf),
  });
  expect(taken).toEqual([put, nextPut]);
});

it('does not call a buy refused that may have gone through', async () => {
  const cache = new QueryClient();
  cache.setQueryData(primaryBrokerKey, primaryAccount());
  const orderOf = (tradingSymbol: string) => {
    const order = { brokerId: 1, label: 'T1', tradingSymbol, quantity: 65, isUnclear: true };
    return [{ ...order, execute: async () => null, drop: () => {} } as unknown as OrderExecutor];
  };
  const leg = { tradingSymbol: CALL } as OrderLeg;
  const buys = [{ leg, orders: orderOf(CALL) }];
  await runRoll({ cache, setTimestamp: () => {}, buys, makeSells: () => [orderOf(NEXT)], sold: [leg] });
  const why = 'it is not known whether the buy before it went through';
  expect(vi.mocked(enqueueSnackbar).mock.lastCall?.[0]).toBe(`T1 : 65 ${NEXT} not sold, because ${why}.`);
});
