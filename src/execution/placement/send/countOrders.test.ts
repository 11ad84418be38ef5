import { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { quoteKey } from '../../../marketdata';
import { brokerAccountsKey } from '../../../model';
import { accountOf, CALL, CALL_ID, emptyBook, ticketOf } from '../../testing/market';
import { registerOrderBook, sideOrdersOf } from '../underway/accountOrders';
import { countOrder } from './countOrders';

vi.mock('notistack', () => ({ closeSnackbar: vi.fn(), enqueueSnackbar: vi.fn() }));

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

it.each([
  { what: 'the broker has it', isAnswered: true, resting: 65 },
  { what: 'the broker has not answered for a second', isAnswered: false, resting: 0 },
])('counts a stop order whose price is passed as on its way until $what', ({ isAnswered, resting }) => {
  const queryClient = new QueryClient();
  queryClient.setQueryData(quoteKey(CALL_ID), 100);
  const ticket = ticketOf({ queryClient, orderType: 'SL', limitPrice: 90 });
  const stop = countOrder(ticket, { account: accountOf(1), tradingSymbol: CALL, quantity: 65 });
  const exits = sideOrdersOf(queryClient, 1, CALL, 'BUY');
  stop.leaves();
  expect(exits.inFlight()).toBe(65);
  if (isAnswered) stop.answered('7');
  else vi.advanceTimersByTime(1000);
  expect([exits.inFlight(), exits.resting(), exits.goal.missing > 0]).toEqual([0, resting, false]);
});

it.each([true, false])("foresees a price rule's sale only where one follows: %s", (sellsAgain) => {
  const queryClient = new QueryClient();
  const account = accountOf(2);
  registerOrderBook(queryClient, account.id, { ...emptyBook, sellsAgain: () => sellsAgain });
  const exit = { isExit: true, priceRule: { code: 'PA', strike: 24_550 } } as const;
  countOrder(ticketOf({ queryClient, ...exit }), { account, tradingSymbol: CALL, quantity: 65 });
  const sale = sideOrdersOf(queryClient, account.id, CALL.replace('24500', '24550'), 'SELL');
  expect(sale.inFlight()).toBe(sellsAgain ? 65 : 0);
});

it.each([true, false])(
  'names an account that is switched off before a price rule has sold again (sold: %s)',
  async (isSold) => {
    vi.mocked(enqueueSnackbar).mockClear();
    const queryClient = new QueryClient();
    const account = accountOf(2);
    const sold = CALL.replace('24500', '24550');
    const exit = { isExit: true, priceRule: { code: 'PA', strike: 24_550 } } as const;
    const slice = { account, tradingSymbol: CALL, quantity: 65 };
    countOrder(ticketOf({ queryClient, ...exit }), slice)?.answered('1');
    const sale = ticketOf({ queryClient, orderSide: 'SELL', tradingSymbol: sold, isForeseen: true });
    if (isSold) countOrder(sale, { ...slice, tradingSymbol: sold })?.answered('2');
    queryClient.setQueryData(brokerAccountsKey, { data: [{ ...account, copyTradeStatus: 0 }] });
    await vi.advanceTimersByTimeAsync(20_000);
    const notices = vi.mocked(enqueueSnackbar).mock.calls.map(([text]) => String(text));
    expect(notices).toEqual(
      isSold
        ? []
        : [expect.stringContaining(`user2 is switched off: its waiting orders for ${sold} were not sent`)],
    );
  },
);
