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
import { resolveOrderTradingSymbol, rowsOf, transformOrderData } from '../../orderupdates/page';
import { canCancel, canModify, canRetry, legOf, modifyRequestOf } from './orderActions';
import { transformTradeBookData } from './tradeFields';

let sandbox: Sandbox;
beforeAll(async () => {
  sandbox = await openSandbox();
});
afterAll(() => sandbox.stop());

const readOrder = async (account: BrokerAccount) => {
  const { data } = await fetchXtsOrderBook({ clientId: account.client_code }, account);
  return transformOrderData(rowsOf(data, account.brokerName), account.brokerName)[0]!;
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
  await fetchXtsModifyOrder(modifyRequestOf(open, 'LIMIT', '900.5'), account);
  expect(placed).toMatchObject({ limitPrice: 900.5, quantity: 130, filledQuantity: 65 });

  const trade = await readTrade(account);
  expect(trade).toMatchObject({ AppOrderID: open.AppOrderID, OrderSide: open.OrderSide });
  expect(Number(trade.OrderAverageTradedPrice)).toBeCloseTo(placed.averagePrice);

  const changed = await readOrder(account);
  expect(canCancel(changed)).toBe(true);
  await fetchXtsCancelOrder(changed.AppOrderID!, account);
  const cancelled = await readOrder(account);
  expect(!canModify(cancelled) && !canCancel(cancelled) && canRetry(cancelled)).toBe(true);
  expect(legOf(cancelled, await resolveOrderTradingSymbol(cancelled))).toEqual({
    tradingSymbol: contract.symbol,
    strikePrice: 24_500,
    derivativeType: 'CE',
    action: 'BUY',
    // Greek's orders do not tell what was filled.
    netQuantity: broker === BrokersAlias.GREEK ? 130 : 65,
  });
});

it.each([
  ['Greek', 'NIFTY 26DEC24 CE 24500', 'NIFTY 26DEC2024 CE 24500'],
  ['Greek', 'NIFTY 26DEC2024 CE 24500', 'NIFTY 26DEC2024 CE 24500'],
  ['Upstox', 'NIFTY2581424500CE', 'NIFTY 14AUG2025 CE 24500'],
  ['Upstox', 'NIFTY FUT', ''],
  ['Kambala', 'NIFTY 14AUG2025 CE 24500', 'NIFTY 14AUG2025 CE 24500'],
  ['PaperTrade', 'NIFTY 14AUG2025 CE 24500', 'NIFTY 14AUG2025 CE 24500'],
] as const)('reads "%s" order symbol "%s", which no list has', async (Broker, symbol, resolved) => {
  expect(await resolveOrderTradingSymbol({ Broker, symbol })).toBe(resolved);
});

it.each(['Zerodha', 'Kotak', 'AngleOne', 'multitrade'] as const)(
  'cannot tell an option that %s does not list',
  async (Broker) => {
    const order = { Broker, symbol: 'NIFTY2581424500CE', instrument_token: 1 };
    await expect(resolveOrderTradingSymbol(order)).rejects.toThrow('does not list NIFTY2581424500CE');
  },
);
