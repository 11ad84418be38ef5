import { QueryClient } from '@tanstack/react-query';
import { beforeEach, expect, it, vi } from 'vitest';
import { exitMultiplePositions } from '../flows/exitMultiplePositions';
import { sideOrdersOf } from '../placement/underway/accountOrders';
import { accountOf, CALL } from '../testing/market';
import { exitWhatComes } from './exitWhatComes';

vi.mock('../flows/exitMultiplePositions', () => ({ exitMultiplePositions: vi.fn() }));

beforeEach(() => vi.clearAllMocks());

it.each([
  { when: 'at once', isLate: false, wanted: [{ netQuantity: 195, isWhole: true }] },
  { when: 'late', isLate: true, wanted: [{ netQuantity: 130, isWhole: false }] },
])('leaves alone what has been ordered since an exit that comes $when', async ({ isLate, wanted }) => {
  const cache = new QueryClient();
  const account = accountOf(1);
  const enter = (quantity: number) =>
    sideOrdersOf(cache, account.id, CALL, 'SELL').add({ quantity }).answered('');
  enter(130);
  await new Promise((later) => setTimeout(later, 5));
  const until = isLate ? performance.now() : undefined;
  await new Promise((later) => setTimeout(later, 5));
  enter(65);
  await exitWhatComes({
    cache,
    account,
    until,
    quantity: 1,
    isPercentage: true,
    lots: { sizeOf: () => 65, round: (quantity) => quantity },
    choose: (rows) => rows,
    served: [],
    setTimestamp: () => {},
  });
  const legs = vi.mocked(exitMultiplePositions).mock.calls.flatMap(([exit]) => exit.legs);
  expect(legs).toMatchObject(wanted);
});
