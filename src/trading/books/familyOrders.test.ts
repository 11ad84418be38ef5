import { QueryClient } from '@tanstack/react-query';
import { closeSnackbar, enqueueSnackbar } from 'notistack';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { orderBookKey } from '../../execution';
import { type BrokerAccount, brokerAccountsKey, pause } from '../../model';
import { cancelOrders } from '../../orderupdates/page';
import { askBroker } from '../../shell/gateway/page';
import { nameCopies } from './familyOrders';

vi.mock(import('../../shell/gateway/page'), async (original) => ({
  ...(await original()),
  askBroker: vi.fn(),
}));
vi.mock(import('notistack'), async (original) => ({
  ...(await original()),
  enqueueSnackbar: vi.fn(() => ++notices),
  closeSnackbar: vi.fn(),
}));

let notices = 0;
const NEVER = Number.POSITIVE_INFINITY;
const order = { side: 'SELL', tradingSymbol: 'NIFTY 11AUG2026 CE 24500', tag: 'PV' } as never;
const row = (id: number) => ({
  TradingSymbol: 'NIFTY 11AUG2026 CE 24500',
  AppOrderID: id,
  OrderUniqueIdentifier: 'PV',
  OrderSide: 'SELL',
  OrderStatus: 'New',
});

beforeEach(() => vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.clearAllMocks();
});

/** In milliseconds after "Cancel All". */
interface Cancelled {
  answers: number;
  isRefused?: boolean;
  /** When the account's order book shows the copy as gone. */
  tells: number;
}

it.each<{ name: string; at: Record<number, Cancelled>; first?: number; named: string[] }>([
  {
    name: 'each broker answers and tells in his own time',
    at: {
      2: { answers: 300, tells: 100 },
      3: { answers: 200, tells: 3500 },
      4: { answers: 5000, tells: 7000 },
    },
    named: ['T2, T3, T4'],
  },
  {
    name: 'the primary answers its own cancel after all are cancelled',
    at: { 2: { answers: 3000, tells: 1500 }, 3: { answers: 3000, tells: 4000 } },
    first: -1,
    named: [],
  },
  {
    name: 'one broker refuses',
    at: { 2: { answers: 300, tells: 400 }, 3: { answers: 300, tells: NEVER, isRefused: true } },
    named: ['T2, T3', 'T3'],
  },
  {
    name: 'one broker takes the cancel, and the order still waits',
    at: { 2: { answers: 300, tells: 400 }, 3: { answers: 300, tells: NEVER } },
    named: ['T2, T3', 'T3'],
  },
])('names no copy that is being cancelled, and one that is left: $name', async ({ at, first = 1, named }) => {
  const cache = new QueryClient();
  const ids = Object.keys(at).map(Number);
  const accounts = ids.map((id) => ({ id, tag: `T${id}`, brokerName: 'xts', copyTradeStatus: 1 }));
  cache.setQueryData(brokerAccountsKey, { data: accounts as BrokerAccount[] });
  const fill = (id: number, result: object[]) => cache.setQueryData(orderBookKey(id), { data: { result } });
  for (const id of ids) fill(id, [row(id)]);
  vi.mocked(askBroker).mockImplementation((async (_: string, { broker }: { broker: BrokerAccount }) => {
    const { answers, isRefused } = at[broker.id]!;
    await pause(answers);
    if (isRefused) throw new Error('{"isError":true,"statusCode":400}');
  }) as never);

  const name = () => void nameCopies(cache, { id: 1 } as BrokerAccount, order, 'cancelled');
  if (first > 0) name();
  await vi.advanceTimersByTimeAsync(1500);
  for (const account of accounts as BrokerAccount[]) {
    cancelOrders(account, [String(account.id)], 'trader').catch(() => {});
    const { tells } = at[account.id]!;
    if (tells !== NEVER) setTimeout(() => fill(account.id, []), tells);
  }
  if (first < 0) name();
  await vi.advanceTimersByTimeAsync(12_000);
  expect(vi.mocked(enqueueSnackbar).mock.calls.map(([text]) => String(text).split('at: ')[1])).toEqual(named);
  const isNameStanding = named.length > vi.mocked(closeSnackbar).mock.calls.length;
  expect(isNameStanding).toBe(Object.values(at).some(({ tells }) => tells === NEVER));
  for (const id of ids) fill(id, []);
  await vi.advanceTimersByTimeAsync(1000);
  expect(closeSnackbar).toHaveBeenCalledTimes(named.length);
});
