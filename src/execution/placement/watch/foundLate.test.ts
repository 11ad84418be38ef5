import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { positionsStoryKey } from '../../../model';
import { CALL, emptyBook } from '../../testing/market';
import {
  type ListedOrder,
  registerBookReader,
  registerOrderBook,
  sideOrdersOf,
} from '../underway/accountOrders';
import { isFoundLate } from './foundLate';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const own = { id: '7', tradingSymbol: CALL, side: 'BUY', quantity: 130, unfilled: 130, isOwn: true } as const;

it.each<
  [what: string, listed: ListedOrder[], isLacking: boolean, isFound: boolean, resting: number, after?: number]
>([
  ['nothing of it', [], false, false, 0],
  ['that it is open', [own], false, true, 130],
  ['that the trader has one of his own', [{ ...own, isOwn: false }], false, false, 0],
  ['of a fill that the positions lack', [], true, true, 0],
  ['of one that they go on to lack', [], true, false, 0, 16_000],
])(
  'judges an exit without an answer by books that tell only later %s',
  async (_, listed, isLacking, isFound, resting, after = 6000) => {
    const cache = new QueryClient();
    cache.setQueryData(positionsStoryKey(1), { data: [] });
    let open: ListedOrder[] = [];
    let lacks = false;
    registerOrderBook(cache, 1, {
      ...emptyBook,
      open: () => open,
      waiting: () => open,
      readOpen: async () => open,
      unfilledOf: () => undefined,
      withdraw: async () => {},
    });
    registerBookReader(
      cache,
      1,
      async () => true,
      () => lacks,
    );
    const exits = sideOrdersOf(cache, 1, CALL, 'BUY');
    exits.add({ quantity: 130, isExit: true }).answered('');
    await vi.advanceTimersByTimeAsync(after);
    expect([exits.inFlight(), exits.resting()]).toEqual([0, 0]);
    [open, lacks] = [listed, isLacking];
    const option = { accountId: 1, tradingSymbol: CALL, side: 'BUY' } as const;
    expect([await isFoundLate(cache, option), exits.resting()]).toEqual([isFound, resting]);
  },
);
