import { QueryClient } from '@tanstack/react-query';
import { afterAll, beforeAll, beforeEach, describe, expect, it, test } from 'vitest';
import type { Sandbox, TradingAccount } from '../../../sandbox';
import { openSandbox } from '../../../sandbox/testing/openSandbox';
import {
  type BrokerAccount,
  BrokersAlias,
  InstrumentIntervals,
  originalInstrumentIntervals,
  type PositionsStoryRow,
  primaryBrokerKey,
  userSettingsKey,
} from '../../model';
import { getInstrumentData } from '../../model/page';
import type { Direction } from '../records';
import { buildStory } from './constructPositionsStory';
import { fetchBrokerPositions } from './fetchPositions';
import { rowsOfToday } from './hiddenPositions';
import { withNewerRows } from './newerRows';
import type { StoryMarket } from './storyRow';
import { useUpdatedStraddle } from './updatedStraddle';

let sandbox: Sandbox;
let market: StoryMarket;

beforeAll(async () => {
  sandbox = await openSandbox();
  market = {
    instruments: await getInstrumentData(),
    feedBroker: 'xts',
    lookupBroker: 'xts',
    movesByExchangeInterval: false,
    initialMoveTo: 3,
  };
});
afterAll(() => sandbox.stop());
beforeEach(() => void Object.assign(InstrumentIntervals, originalInstrumentIntervals));

const LONG = 'NIFTY 18AUG2026 CE 24500';
const SHORT = 'SENSEX 13AUG2026 PE 80000';
const FLAT = 'BANKNIFTY 25AUG2026 CE 55000';

const trade = (account: TradingAccount, symbol: string, side: 'BUY' | 'SELL', lots: number) => {
  const contract = sandbox.market.contract(symbol)!;
  const quantity = lots * contract.underlying.lotSize;
  account.place({ contract, side, quantity, limitPrice: 0, triggerPrice: 0, tag: 'PV' });
};

const brokers = Object.values(BrokersAlias).filter((broker) => broker !== 'PaperTrade');

test.each(brokers)('the story of an account tells what the exchange knows (%s)', async (broker) => {
  const client = sandbox.exchange.open(broker);
  client.carry(sandbox.market.contract(LONG)!, 65, 90);
  trade(client, LONG, 'BUY', 2);
  trade(client, SHORT, 'SELL', 3);
  trade(client, FLAT, 'BUY', 1);
  sandbox.market.step({ BANKNIFTY: 55_200 });
  trade(client, FLAT, 'SELL', 1);

  const { data } = await fetchBrokerPositions(sandbox.brokerAccount(client), true);
  const { rows, unreadable } = buildStory(broker, data, { ...market, lookupBroker: broker });
  expect(unreadable).toEqual([]);
  expect(rows.map((row) => row.tradingSymbol)).toEqual([LONG, SHORT, FLAT]);

  for (const row of rows) {
    const held = client.positions.get(row.tradingSymbol)!;
    const { contract } = held;
    const carried = held.carriedQuantity * held.carriedPrice;
    const bought = held.carriedQuantity + held.buyQuantity;
    expect(row).toMatchObject({
      instrument: contract.underlying.name,
      expiry: contract.expiryWord,
      derivativeType: contract.type,
      strikePrice: String(contract.strike),
      instrumentId: contract.ids[broker],
      marketFeedId: contract.ids.xts,
      netQuantity: held.netQuantity,
      closedBuyQuantity: bought,
      closedSellQuantity: held.sellQuantity,
    });
    expect(row.avgBuyPrice).toBeCloseTo(bought && (carried + held.buyValue) / bought, 1);
    expect(row.avgSellPrice).toBeCloseTo(held.sellQuantity && held.sellValue / held.sellQuantity, 1);
  }
  const [long, short, flat] = rows;
  expect(long?.openTradePrice).toBeCloseTo(long!.avgBuyPrice, 2);
  expect(short?.openTradePrice).toBeCloseTo(short!.avgSellPrice, 2);
  expect(flat).toMatchObject({ openTradePrice: 0, moveAwayTradingSymbol: '', moveToStrikes: [] });
  const { buyValue, sellValue } = client.positions.get(FLAT)!;
  expect(flat?.realizedMtm).toBeCloseTo(sellValue - buyValue, 0);
  const neighbour = sandbox.market.contract('NIFTY 18AUG2026 CE 24550')!;
  expect(long?.moveAwayInstrumentId).toBe(neighbour.ids[broker]);
});

test.each(['AngleOne', 'Kambala', 'Kotak', 'Upstox', 'Zerodha'] as const)(
  'beside a primary that hides what was carried overnight, %s tells what has been opened today',
  async (broker) => {
    const client = sandbox.exchange.open(broker);
    for (const symbol of [LONG, SHORT, FLAT]) client.carry(sandbox.market.contract(symbol)!, -260, 90);
    trade(client, LONG, 'SELL', 1);
    trade(client, SHORT, 'BUY', 2);
    const { data } = await fetchBrokerPositions(sandbox.brokerAccount(client), true);
    const cache = new QueryClient();
    cache.setQueryData(primaryBrokerKey, { brokerName: 'Greek' } as BrokerAccount);
    cache.setQueryData(userSettingsKey, { isNetWise: 0 });
    const { rows } = buildStory(broker, data, market);
    const ofToday = rowsOfToday(cache, broker, data, rows);
    expect(ofToday?.map(({ netQuantity }) => netQuantity)).toEqual([-65, 0, 0]);
  },
);

test.each(brokers)(
  'of two answers the one that shows more of an option is the newer (%s)',
  async (broker) => {
    const client = sandbox.exchange.open(broker);
    const read = async () => (await fetchBrokerPositions(sandbox.brokerAccount(client), true)).data;
    const netOf = (body: unknown) =>
      buildStory(broker, body, market).rows.map((row) => [row.tradingSymbol, row.netQuantity]);
    trade(client, LONG, 'BUY', 1);
    trade(client, FLAT, 'BUY', 1);
    const older = await read();
    trade(client, LONG, 'SELL', 1);
    trade(client, SHORT, 'SELL', 1);
    const newer = await read();
    expect(netOf(withNewerRows(broker, newer, older, () => true))).toEqual(netOf(newer));
    expect(withNewerRows(broker, older, newer, () => true)).toBe(newer);
  },
);

test.each(brokers)('a refusal of the positions is no account without positions (%s)', async (broker) => {
  const client = sandbox.exchange.open(broker);
  trade(client, LONG, 'SELL', 1);
  const service = broker.toLowerCase().replace('angle', 'angel');
  const readWhile = async (message: string, status?: number) => {
    const end = sandbox.faults.set(service, { kind: 'refuse', message, status });
    const reading = fetchBrokerPositions(sandbox.brokerAccount(client), true);
    return reading.then(({ data }) => buildStory(broker, data, market).rows).finally(end);
  };
  for (const status of [undefined, 200, 500]) {
    await expect(readWhile('Try again later', status), `status ${status}`).rejects.toBeDefined();
    expect(await readWhile('No Data', status), `status ${status}`).toEqual([]);
  }
});

const strikesOf = (type: 'CE' | 'PE', changes: Partial<StoryMarket> = {}) => {
  const row = {
    ProductType: 'NRML',
    TradingSymbol: `NIFTY 18AUG2026 ${type} 25000`,
    ExchangeSegment: 'NSEFO',
    ExchangeInstrumentId: '1',
    Quantity: '65',
  };
  const { rows } = buildStory('xts', { result: { positionList: [row] } }, { ...market, ...changes });
  const strike = (symbol: string) => Number(symbol.split(' ')[3]);
  return {
    away: strike(rows[0]!.moveAwayTradingSymbol),
    close: strike(rows[0]!.closeAwayTradingSymbol),
    targets: rows[0]!.moveToStrikes.map(({ tradingSymbol }) => strike(tradingSymbol)),
  };
};
const near = [25_050, 25_100, 25_150, 24_950, 24_900, 24_850];

it.each([
  ['CE', 3, { away: 25_050, close: 24_950, targets: near }],
  ['CE', 5, { away: 25_050, close: 24_950, targets: [...near, 25_250] }],
  ['CE', -5, { away: 25_050, close: 24_950, targets: [...near, 24_750] }],
  ['PE', 5, { away: 24_950, close: 25_050, targets: [...near, 24_750] }],
] as const)('names the strikes that a %s can move to (%i further away)', (type, initialMoveTo, strikes) => {
  expect(strikesOf(type, { initialMoveTo })).toEqual(strikes);
});

it('moves by the exchange’s interval where the user wants it, and closer and away by the user’s own', () => {
  InstrumentIntervals.NIFTY = 100;
  expect(strikesOf('CE')).toMatchObject({
    away: 25_100,
    targets: [25_100, 25_200, 25_300, 24_900, 24_800, 24_700],
  });
  expect(strikesOf('CE', { movesByExchangeInterval: true })).toEqual({
    away: 25_100,
    close: 24_900,
    targets: near,
  });
});

it('leaves out a row that cannot be read, and nothing else', () => {
  const rows = [
    { instrument_token: 'NSE_EQ|INE002A01018' },
    { instrument_token: sandbox.market.contract(LONG)!.ids.Upstox },
  ];
  const story = buildStory('Upstox', { data: rows }, market);
  expect(story.rows.map((row) => row.tradingSymbol)).toEqual([LONG]);
  expect(story.unreadable).toEqual([expect.stringContaining('NSE_EQ|INE002A01018')]);
});

it('adds up the rows of one Greek option', () => {
  const row = { description: 'NIFTY 18AUG26 CE 24500', tradeSymbol: 'NIFTY', instrument: 'OPTIDX' };
  const body = {
    data: [{ ...row, buyQty: 65, buyAmt: 6500 }, { ...row, sellQty: 65, sellAmt: 7800 }, { buyQty: 1 }],
  };
  expect(buildStory('Greek', body, market).rows).toMatchObject([
    { tradingSymbol: LONG, closedBuyQuantity: 65, closedSellQuantity: 65, netQuantity: 0, realizedMtm: 1300 },
  ]);
});

it('makes one position of what Upstox lists as carried and as traded for the day', () => {
  const { Upstox } = sandbox.market.contract(LONG)!.ids;
  const carried = { overnight_sell_quantity: 195, day_buy_quantity: 65, buy_price: 90, sell_price: 100 };
  const ofDay = { day_buy_quantity: 65, day_sell_quantity: 65, buy_price: 110, sell_price: 120 };
  const data = [
    { instrument_token: Upstox, quantity: 0, ...ofDay },
    { instrument_token: Upstox, quantity: -130, ...carried },
  ];
  expect(buildStory('Upstox', { data }, market).rows).toEqual([
    expect.objectContaining({
      ...{ tradingSymbol: LONG, netQuantity: -130, closedBuyQuantity: 130, closedSellQuantity: 260 },
      ...{ avgBuyPrice: 100, avgSellPrice: 105 },
    }),
  ]);
});

describe('paper positions', () => {
  const order = {
    ...{ tradingsymbol: LONG, instrument_token: '41001', exchange: 'NSEFO' },
    ...{ quantity: '65', status: 'Execute' },
  };
  const [bought, sold] = [
    { ...order, transaction_type: 'BUY', price: '100' },
    { ...order, transaction_type: 'SELL', price: '120' },
  ];
  const rowsOf = (...data: object[]) => buildStory('PaperTrade', { data }, market).rows;

  it('are made from executed orders', () => {
    expect(rowsOf(bought, sold, { ...sold, price: '130', status: 'New' })).toMatchObject([
      {
        instrumentId: 41_001,
        netQuantity: 0,
        closedBuyQuantity: 65,
        closedSellQuantity: 65,
        realizedMtm: 1300,
      },
    ]);
  });

  it('are closed by the orders of another broker that has become the primary', () => {
    const { ids } = sandbox.market.contract(LONG)!;
    const earlier = { ...sold, instrument_token: String(ids.Zerodha) };
    const present = { ...bought, instrument_token: String(ids.xts) };
    expect(rowsOf(earlier)).toMatchObject([{ instrumentId: ids.xts, netQuantity: -65 }]);
    expect(rowsOf(earlier, present)).toMatchObject([{ instrumentId: ids.xts, netQuantity: 0 }]);
  });

  it('bring into a day only what is still open', () => {
    const [before, today] = ['2020-08-10T10:00:00.000Z', new Date().toISOString()].map((time) => ({
      order_timestamp: time,
    }));
    const round = [bought, sold].map((each) => ({ ...each, ...before }));
    expect(rowsOf(...round)).toEqual([]);
    expect(rowsOf(...round, { ...bought, ...before }, { ...sold, ...today })).toMatchObject([
      { netQuantity: 0, closedBuyQuantity: 65, realizedMtm: 1300 },
    ]);
  });
});

describe('what rolls the positions of a strike', () => {
  const row = (netQuantity: number, fields: Partial<PositionsStoryRow> = {}) =>
    ({
      instrument: 'NIFTY',
      expiry: '18AUG2026',
      derivativeType: 'CE',
      strikePrice: '25000',
      tradingSymbol: 'NIFTY 18AUG2026 CE 25000',
      netQuantity,
      ...fields,
    }) as PositionsStoryRow;
  const selected = { instrumentName: 'NIFTY', instrumentExpiry: '2026-08-18T14:30:00' };
  const roll = (rows: PositionsStoryRow[], direction: Direction = 'UP', points?: number, type?: string) =>
    useUpdatedStraddle(direction, '25000', rows, 'NIFTY', selected, type, points).map(
      ({ action, tradingSymbol }) => `${action} ${tradingSymbol.split(' ').slice(2).join(' ')}`,
    );

  it.each([
    ['a bought one, up', roll([row(65)]), ['SELL CE 25000', 'BUY CE 25050']],
    ['a sold one, down', roll([row(-65)], 'DOWN'), ['BUY CE 25000', 'SELL CE 24950']],
    ['by the wanted points', roll([row(65)], 'UP', 200), ['SELL CE 25000', 'BUY CE 25200']],
    ['a closed one', roll([row(0)]), []],
    ['another contract', roll([row(65, { expiry: '25AUG2026' }), row(65, { instrument: 'SENSEX' })]), []],
    ['another type', roll([row(65)], 'UP', 0, 'PE'), []],
  ])('%s', (_case, legs, expected) => {
    expect(legs).toEqual(expected);
  });
});
