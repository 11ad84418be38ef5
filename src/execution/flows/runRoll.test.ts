import { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { expect, it, vi } from 'vitest';
import { primaryBrokerKey } from '../../model';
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
    sold: [],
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
