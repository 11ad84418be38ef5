import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { Sandbox } from '../../../sandbox';
import { openSandbox } from '../../../sandbox/testing/openSandbox';
import { createOrderPromises } from '../../execution/page';
import { connectMainProcess, fillCache, openTraders } from '../../execution/testing/tradingPage';
import { fetchXtsModifyOrder, fetchXtsOrderBook } from '../../gateway';
import { orderFormatOf, ordersIn, rowsOf } from '../../orderupdates/page';

vi.mock('notistack', async (original) => ({ ...(await original<object>()), enqueueSnackbar: vi.fn() }));

let sandbox: Sandbox;
beforeAll(async () => {
  sandbox = await openSandbox();
  connectMainProcess();
});
afterAll(() => {
  globalThis.ipcBridge = undefined;
  return sandbox.stop();
});

it('places and changes orders in the lots that the exchange has laid down since', async () => {
  const contract = sandbox.market.contract('NIFTY 18AUG2026 CE 24500')!;
  contract.underlying.lotSize = 75;
  const traders = openTraders(sandbox, 8);
  const cache = await fillCache(sandbox, traders);
  const placed = createOrderPromises({
    queryClient: cache,
    instrumentID: contract.ids.xts,
    orderQuantity: 150,
    orderSide: 'BUY',
    tradingSymbol: contract.symbol,
    orderType: 'Limit',
    limitPrice: 1,
    returnExecutors: true,
  });
  await Promise.all(placed.map(({ execute }) => execute()));

  for (const { account, client } of traders) {
    const { data } = await fetchXtsOrderBook({ clientId: account.client_code }, account);
    const [order] = ordersIn(rowsOf(data, account.brokerName), account.brokerName);
    expect(order, account.brokerName).toMatchObject({ quantity: 150, limitPrice: 1 });
    const change = { modifiedOrderQuantity: 225, modifiedOrderType: 'LIMIT', modifiedLimitPrice: 2 };
    await fetchXtsModifyOrder({ ...orderFormatOf(account.brokerName).changeOf(order!), ...change }, account);
    expect(client.orders).toMatchObject([{ quantity: 225, limitPrice: 2 }]);
  }
});
