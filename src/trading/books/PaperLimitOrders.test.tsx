// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { render } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { orderBookKey } from '../../execution';
import { limitOrderKey } from '../../orderupdates';
import { ordersIn, type ReportedOrder } from '../../orderupdates/page';
import { PaperLimitOrders, waitingOrders } from './PaperLimitOrders';

const store = vi.hoisted(() => ({
  positionBroker: { id: -1, brokerName: 'PaperTrade' },
  thirdPartyBroker: 'xts',
}));
const CALL = 'NIFTY 11AUG2026 CE 24500';
vi.mock(import('../../model/page'), async (original) => ({
  ...(await original()),
  useInstrumentStoreContext: () => store as never,
  useInstruments: () =>
    ({
      weeklyInstruments: { bySymbol: (name: string) => name === CALL || undefined, idOf: () => 70 },
    }) as never,
}));

const priceLegs = vi.fn();
vi.mock(import('../../marketdata/page'), async (original) => ({
  ...(await original()),
  usePriceLegs: () => priceLegs,
}));

/** "5 New on 40" is the order 5 for the instrument 40. */
const orderOf = (text: string): ReportedOrder => {
  const [id, status, , instrument_token] = text.split(' ');
  return ordersIn([{ order_id: id === '?' ? undefined : id, status, instrument_token }], 'PaperTrade')[0]!;
};

it.each([
  ['an open order waits', ['1 New on 40'], { 40: 1 }],
  ['the last of two open orders does', ['1 New on 40', '2 New on 40'], { 40: 2 }],
  ['ended orders do not', ['1 Execute on 40', '2 Cancelled on 50'], {}],
  ['an ended order leaves the other', ['1 New on 40', '2 Cancelled on 40'], { 40: 1 }],
  ['a fill on its way counts', ['1 New on 40', '1 Execute on 40'], {}],
  ['an order without an id does not wait yet', ['? New on 40'], {}],
  ['an instrument may have a name for an id', ['1 New on NSE_FO|40'], { 'NSE_FO|40': 1 }],
])('%s', (_, orders, waiting) => {
  const found = [...waitingOrders(orders.map(orderOf))].map(([id, order]) => [id, Number(order.id)]);
  expect(Object.fromEntries(found)).toEqual(waiting);
});

it('leaves no paper order to the tick once another account is shown', () => {
  const cache = new QueryClient({ defaultOptions: { queries: { staleTime: 'static' } } });
  const paperRow = { order_id: 1, status: 'New', instrument_token: '40' };
  // Placed when another broker sent the prices.
  const earlier = { order_id: 2, status: 'New', instrument_token: '50', tradingsymbol: CALL };
  cache.setQueryData(orderBookKey(-1), { data: { data: [paperRow, earlier] } });
  const page = () => (
    <QueryClientProvider client={cache}>
      <PaperLimitOrders />
    </QueryClientProvider>
  );
  const { rerender } = render(page());
  expect(cache.getQueryData(limitOrderKey(40))).toMatchObject({ id: '1' });
  expect(cache.getQueryData(limitOrderKey(70))).toMatchObject({ id: '2' });
  const ids = [{ instrumentId: 40 }, { instrumentId: 70 }].map((leg) => expect.objectContaining(leg));
  expect(priceLegs).toHaveBeenCalledWith(ids);

  store.positionBroker = { id: 1, brokerName: 'xts' };
  rerender(page());
  expect(cache.getQueryData(limitOrderKey(40))).toBeUndefined();
});
