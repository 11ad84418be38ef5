import { afterAll, beforeAll, expect, it } from 'vitest';
import type { Sandbox } from '../../../sandbox';
import { openSandbox } from '../../../sandbox/testing/openSandbox';
import {
  fetchXtsCancelOrder,
  fetchXtsModifyOrder,
  fetchXtsOrderBook,
  fetchXtsTradeBook,
} from '../../gateway';
import { type BrokerAccount, BrokersAlias } from '../../model';
import { getInstrumentData } from '../../model/page';
import { orderFormatOf, ordersIn, rowsOf } from '../../orderupdates/page';
import { canCancel, canModify, canRetry, legOf } from './orderActions';
import { transformTradeBookData } from './tradeFields';

let sandbox: Sandbox;
beforeAll(async () => {
  sandbox = await openSandbox();
  await getInstrumentData();
});
afterAll(() => sandbox.stop());

const readOrder = async (account: BrokerAccount) => {
  const { data } = await fetchXtsOrderBook({ clientId: account.client_code }, account);
  return ordersIn(rowsOf(data, account.brokerName), account.brokerName)[0]!;
};
const readTrade = async (account: BrokerAccount) => {
  const { data } = await fetchXtsTradeBook({ clientId: account.client_code }, account);
  return transformTradeBookData(rowsOf(data, account.brokerName), account.brokerName)[0]!;
};

const brokers = Object.values(BrokersAlias).filter((broker) => broker !== BrokersAlias.PAPERTRADE);

it.each(brokers)('reads an order of %s well enough to change, cancel and repeat it', async (broker) => {
  const client = sandbox.exchange.open(broker);
  const account = sandbox.brokerAccount(client);
  // The last expiry of a month, which some brokers write in a way of its own.
  const contract = sandbox.market.contracts.find(({ symbol }) => symbol === 'NIFTY 25AUG2026 CE 24500')!;
  const terms = { contract, side: 'BUY' as const, quantity: 130, triggerPrice: 0, tag: 'PV' };
  const placed = client.place({ ...terms, limitPrice: 0.05 });
  client.depth = 65;

  const open = await readOrder(account);
  expect(canModify(open) && canCancel(open) && !canRetry(open)).toBe(true);
  const { changeOf } = orderFormatOf(broker);
  const change = { modifiedOrderQuantity: 130, modifiedOrderType: 'LIMIT', modifiedLimitPrice: 900.5 };
  await fetchXtsModifyOrder({ ...changeOf(open), ...change }, account);
  expect(placed).toMatchObject({ limitPrice: 900.5, quantity: 130, filledQuantity: 65 });

  const trade = await readTrade(account);
  expect([open.id, open.changeId]).toContain(String(trade.AppOrderID));
  expect(Number(trade.OrderAverageTradedPrice)).toBeCloseTo(placed.averagePrice);

  const changed = await readOrder(account);
  expect(canCancel(changed)).toBe(true);
  await fetchXtsCancelOrder(changeOf(changed).appOrderID, account);
  const cancelled = await readOrder(account);
  expect(!canModify(cancelled) && !canCancel(cancelled) && canRetry(cancelled)).toBe(true);
  expect(legOf(cancelled)).toEqual({
    tradingSymbol: contract.symbol,
    action: 'BUY',
    netQuantity: 65,
  });
});
