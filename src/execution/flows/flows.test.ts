import { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { atmValuesKey } from '../../marketdata';
import {
  indexContractExpirationsKey,
  type PositionsStoryRow,
  positionsStoryKey,
  primaryBrokerKey,
  type UserSettings,
  userSettingsKey,
} from '../../model';
import { getExchangeId } from '../../model/page';
import { createOrderPromises } from '../placement/createOrderPromises';
import type { OrderTicket } from '../records';
import { accountOf, CALL, primaryAccount } from '../testing/market';
import { type CustomSell, type OrderSurroundings, placeCustomBuy, placeCustomSell } from './customOrders';
import { exitMultiplePositions } from './exitMultiplePositions';
import { retrySocketOrder } from './retrySocketOrder';

vi.mock('notistack', () => ({ enqueueSnackbar: vi.fn() }));
vi.mock('../../shell/logging/page', () => ({ logInfo: vi.fn(), logError: vi.fn() }));
vi.mock('../placement/createOrderPromises', () => ({ createOrderPromises: vi.fn() }));
vi.mock('../../model/page', async (original) => ({ ...(await original<object>()), getExchangeId: vi.fn() }));

const order = vi.mocked(createOrderPromises) as unknown as ReturnType<
  typeof vi.fn<(ticket: OrderTicket) => unknown[]>
>;
/** The tickets as "side quantity option id", in the order in which their executors ran. */
const placed: string[] = [];

beforeEach(() => {
  placed.length = 0;
  vi.spyOn(console, 'error').mockReturnValue();
  vi.mocked(enqueueSnackbar).mockReset();
  vi.mocked(getExchangeId)
    .mockReset()
    .mockImplementation(async (symbol) => `id of ${symbol.split(' ')[3]}`);
  order.mockReset().mockImplementation(({ orderSide, orderQuantity, tradingSymbol, instrumentID }) => {
    const run = async () => placed.push(`${orderSide} ${orderQuantity} ${tradingSymbol} ${instrumentID}`);
    return [{ brokerId: 1, brokerName: 'xts', execute: () => run().then(() => null) }];
  });
});

const surroundings = (settings: UserSettings = {}): OrderSurroundings => {
  const cache = new QueryClient();
  cache.setQueryData(userSettingsKey, settings);
  return {
    cache,
    setTimestamp: vi.fn(),
    thirdPartyBroker: 'xts',
    strikePriceMapper: new Map([['24500CE', 45]]),
    instrumentName: 'NIFTY',
    instrumentExpiry: '2026-12-29T14:30:00',
  };
};

it('an option that has expired is closed by the id of its position: no list has it any more', async () => {
  vi.mocked(getExchangeId).mockResolvedValue(0);
  const page = surroundings();
  const primaryBroker = primaryAccount();
  page.cache.setQueryData(primaryBrokerKey, primaryBroker);
  const held = { tradingSymbol: CALL, instrumentId: 7 } as PositionsStoryRow;
  page.cache.setQueryData(positionsStoryKey(primaryBroker.id), { data: [held] });
  await placeCustomBuy({ tradingSymbol: CALL, quantity: 65 }, page);
  const legs = [{ tradingSymbol: CALL, netQuantity: 130, action: 'BUY' as const }];
  await exitMultiplePositions({ ...page, legs, primaryBroker, exitId: undefined });
  expect(placed).toEqual([`BUY 65 ${CALL} 7`, `BUY 130 ${CALL} 7`]);
});

describe('custom orders', () => {
  const sell = (fields: Partial<CustomSell> = {}, settings?: UserSettings) =>
    placeCustomSell(
      { strikePrice: 24_500, type: 'CE', quantity: 65, hedgeDistance: 330, ...fields },
      surroundings(settings),
    );

  it('buy the option of the selected contract, or the named one', async () => {
    const chosen = { strikePrice: 24_500, type: 'CE', quantity: 65 } as const;
    await placeCustomBuy(chosen, surroundings());
    const tradingSymbol = 'SENSEX 31DEC2026 PE 80000';
    await placeCustomBuy({ tradingSymbol, quantity: 20 }, surroundings());
    expect(placed).toEqual([`BUY 65 ${CALL} 45`, `BUY 20 ${tradingSymbol} id of 80000`]);
  });

  it.each([
    ['SELL', []],
    ['BUY', ['SELL']],
  ])('where the %s of a hedged sale is refused, there is left %j', async (side, sides) => {
    const place = order.getMockImplementation()!;
    order.mockImplementation((ticket) => (ticket.orderSide === side ? [] : place(ticket)));
    await sell({ isHedge: true });
    expect(placed.map((text) => text.split(' ')[0])).toEqual(sides);
  });

  it('sell with a hedge before it, further out of the money', async () => {
    await sell(
      { isHedge: true, multipliers: { sell: 2, buy: 3 } },
      { nifty_hedge_roundoff: 100, isSellFirst: 1 },
    );
    expect(placed).toEqual(['BUY 195 NIFTY 29DEC2026 CE 24900 id of 24900', `SELL 130 ${CALL} 45`]);
    placed.length = 0;
    await sell({ isHedge: true, type: 'PE' }, { nifty_hedge_roundoff: 100 });
    expect(placed[0]).toBe('BUY 65 NIFTY 29DEC2026 PE 24100 id of 24100');
    placed.length = 0;
    // Four strikes away, because the distance is four strikes of the selected underlying.
    await sell({ isHedge: true, hedgeDistance: 200, tradingSymbol: 'SENSEX 31DEC2026 CE 80000' });
    expect(placed[0]).toBe('BUY 65 SENSEX 31DEC2026 CE 80400 id of 80400');
  });

  it('sell first where the user and the action want it', async () => {
    await sell({ isHedge: true, isSellFirstCheck: true }, { isSellFirst: 1 });
    expect(placed).toEqual([`SELL 65 ${CALL} 45`, 'BUY 65 NIFTY 29DEC2026 CE 24830 id of 24830']);
  });

  it('say so when they do not get as far as the orders', async () => {
    vi.mocked(getExchangeId).mockRejectedValue(new Error('no lists'));
    expect(await sell({ tradingSymbol: CALL })).toBe('refused');
    expect(enqueueSnackbar).toHaveBeenCalledWith(`SELL Order Failed for ${CALL}, message : no lists`, {
      variant: 'error',
    });
  });
});

describe('ready-made legs', () => {
  const leg = (action: 'BUY' | 'SELL', netQuantity: number, fields = {}) => ({
    action,
    netQuantity,
    tradingSymbol: CALL,
    ...fields,
  });
  const run = (...legs: ReturnType<typeof leg>[]) =>
    exitMultiplePositions({ ...surroundings(), legs, primaryBroker: primaryAccount(), exitId: undefined });

  it('go out buys first, without the empty ones', async () => {
    const positionBroker = accountOf(2);
    await run(leg('SELL', -130), leg('BUY', 0), leg('BUY', 65, { positionBroker }));
    expect(placed).toEqual([`BUY 65 ${CALL} id of 24500`, `SELL 130 ${CALL} id of 24500`]);
    const tickets = order.mock.calls.map(([{ isSingleOrder, positionBroker: account }]) => [
      isSingleOrder,
      account?.id,
    ]);
    expect(tickets).toEqual([
      [true, 2],
      [false, 1],
    ]);
  });

  it('of several rules are each judged by their own, and by those that open', async () => {
    const page = surroundings();
    const contract = (LotSize: number) => [{ expiry: '2026-12-29T14:30:00', LotSize, FreezeQty: 1800 }];
    page.cache.setQueryData(indexContractExpirationsKey, { NIFTY: contract(65), SENSEX: contract(20) });
    const sensex = 'SENSEX 29DEC2026 PE 80000';
    const legs = [
      leg('SELL', 130, { rule: 'ratio' }),
      leg('BUY', 65, { rule: 'ratio' }),
      leg('SELL', 260, { rule: 'pair' }),
      leg('SELL', 60, { rule: 'pair', tradingSymbol: sensex }),
      leg('SELL', 0, { rule: 'pair' }),
      leg('SELL', 650, { rule: 'alone' }),
      leg('BUY', 325, { isExit: true }),
    ];
    await exitMultiplePositions({ ...page, legs, primaryBroker: primaryAccount(), exitId: undefined });
    const smallest = order.mock.calls.map(([ticket]) => [ticket.orderQuantity, ticket.smallestLegLots]);
    expect(smallest).toEqual([
      [65, { NIFTY: 1 }],
      [325, undefined],
      [130, { NIFTY: 1 }],
      [260, { NIFTY: 4, SENSEX: 3 }],
      [60, { NIFTY: 4, SENSEX: 3 }],
      [650, undefined],
    ]);
  });

  it.each([
    ['a roll sends nothing', {}, []],
    ['a stop loss closes all the same', { isLevel: true, exitId: '1' }, [`BUY 65 ${CALL} id of 24500`]],
  ])('whose new strike the trader has ruled out: %s', async (_, fields, orders) => {
    const page = surroundings({ max_strike: 2 });
    page.cache.setQueryData(atmValuesKey, { NIFTY: { atmPrice: 24_500 } });
    const next = { tradingSymbol: CALL.replace('24500', '24550') };
    const legs = [leg('BUY', 65, { isExit: true }), leg('SELL', 65, next)];
    order.mockImplementationOnce(({ tradingSymbol }) => {
      const execute = async () => void placed.push(`BUY 65 ${tradingSymbol} id of 24500`);
      return [{ brokerId: 1, brokerName: 'xts', execute }];
    });
    order.mockReturnValue([]);
    await exitMultiplePositions({ ...page, legs, primaryBroker: primaryAccount(), isRoll: true, ...fields });
    expect(placed).toEqual(orders);
  });

  it.each([
    ['by hand he closes both', {}, ['BUY', 'SELL']],
    ['a stop loss only closes', { isLevel: true, exitId: '1' }, ['BUY']],
  ])('whose new strike is that of a hedge: %s', async (_, fields, sides) => {
    const page = surroundings();
    const primaryBroker = primaryAccount();
    const next = { tradingSymbol: CALL.replace('24500', '24550') };
    const hedge = { ...next, netQuantity: 65 } as PositionsStoryRow;
    page.cache.setQueryData(positionsStoryKey(primaryBroker.id), { data: [hedge] });
    const legs = [leg('BUY', 65, { isExit: true }), leg('SELL', 65, next)];
    await exitMultiplePositions({ ...page, legs, primaryBroker, isRoll: true, ...fields });
    expect(order.mock.calls.map(([{ orderSide }]) => orderSide)).toEqual(sides);
  });

  it.each([
    { what: 'is closed also where a limit keeps an account from the new one', buyers: [1], sellers: [1, 2] },
    { what: 'stays where the primary keeps it', buyers: [2], sellers: [2] },
  ])('roll what has been bought: it $what', async ({ buyers, sellers }) => {
    const page = surroundings();
    page.cache.setQueryData(primaryBrokerKey, primaryAccount());
    const sold: number[] = [];
    order.mockImplementation(({ orderSide, isExit }) =>
      (orderSide === 'BUY' ? buyers : [1, 2]).map((brokerId) => {
        const execute = async () => {
          if (orderSide === 'SELL') sold.push(brokerId);
          return { result: { data: {} }, brokerAlias: 'xts' };
        };
        return { brokerId, brokerName: 'xts', quantity: 65, isExit, execute, drop: () => {} };
      }),
    );
    const next = { tradingSymbol: CALL.replace('24500', '24550') };
    const legs = [leg('SELL', 65, { isExit: true }), leg('BUY', 65, next)];
    await exitMultiplePositions({ ...page, legs, primaryBroker: primaryAccount(), isRoll: true });
    expect(sold.toSorted()).toEqual(sellers);
  });

  it('say so when they fail as a whole', async () => {
    order.mockImplementation(() => {
      throw new Error('broken');
    });
    expect(await run(leg('SELL', 65))).toBe('refused');
    expect(enqueueSnackbar).toHaveBeenCalledWith('Exit positions failed.', { variant: 'error' });
  });
});

describe('orders of the streams, placed again', () => {
  const streamed = {
    ...{ tradingSymbol: CALL, instrumentId: 45, side: 'SELL' as const, quantity: 65 },
    ...{ tag: 'PV PC 24600 R1', reason: 'RMS', row: {} },
  };

  it('keep the tag of their rule', async () => {
    order.mockReturnValue([]);
    const { cache } = surroundings();
    await retrySocketOrder(cache, streamed, accountOf(2));
    expect(order.mock.calls[0]?.[0]).toMatchObject({
      orderUniqueIdentifier: streamed.tag,
      isSingleOrder: true,
      isThirdPartyOrder: false,
      positionBroker: { id: 2 },
      logContext: { message: 'PV PC 24600 R1 Retry : RMS', strategy: 'PC', targetStrike: '24600', qty: 65 },
    });
  });

  it('fail when they name no option', async () => {
    const { cache } = surroundings();
    await expect(
      retrySocketOrder(cache, { ...streamed, tradingSymbol: 'NIFTY' }, accountOf(2)),
    ).rejects.toThrow('no option');
  });
});
