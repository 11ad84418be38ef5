import { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { brokerAccountsKey } from '../../model';
import { accountOf, CALL, ticketOf } from '../testing/market';
import { countOrder } from './countOrders';

vi.mock('notistack', () => ({ enqueueSnackbar: vi.fn() }));

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

it.each([true, false])(
  'names an account that is switched off before a price rule has sold again (sold: %s)',
  async (isSold) => {
    vi.mocked(enqueueSnackbar).mockClear();
    const queryClient = new QueryClient();
    const account = accountOf(2);
    const sold = CALL.replace('24500', '24550');
    const exit = { isExit: true, logContext: { strategy: 'PA', targetStrike: 24_550 } };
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
