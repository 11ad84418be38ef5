import { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { createOrderPromises } from '../../execution/placement/createOrderPromises';
import type { OrderTicket } from '../../execution/records';
import { type BrokerAccount, pause, type UserSettings, userSettingsKey } from '../../model';
import { getExchangeId } from '../../model/instruments/instrumentLookups';
import { buyOrder, type ChainPage, sellOrder } from './chainOrders';

vi.mock('notistack', async (original) => ({ ...(await original<object>()), enqueueSnackbar: vi.fn() }));
vi.mock('../../execution/placement/createOrderPromises', () => ({ createOrderPromises: vi.fn() }));
vi.mock('../../model/instruments/instrumentLookups', async (original) => ({
  ...(await original<object>()),
  getExchangeId: vi.fn(),
}));

/** What went out and came back, in order: "1 > BUY 65 CE 24600", "1 < BUY 65 CE 24600". */
let road: string[];
let ids: Record<string, unknown>;
/** By account, the sale that its limits refuse. */
let refused: Record<number, string>;

beforeEach(() => {
  road = [];
  ids = {};
  refused = {};
  vi.mocked(enqueueSnackbar).mockReset();
  vi.mocked(getExchangeId).mockReset().mockResolvedValue(7);
  const place = ({ orderSide, orderQuantity, tradingSymbol, instrumentID }: OrderTicket) => {
    const order = `${orderSide} ${orderQuantity} ${tradingSymbol.split(' ').slice(2).join(' ')}`;
    ids[order] = instrumentID;
    const accounts = [1, 2].filter((id) => refused[id] !== order);
    return accounts.map((brokerId) => ({
      brokerId,
      drop: () => {},
      execute: async () => {
        road.push(`${brokerId} > ${order}`);
        await pause(1);
        road.push(`${brokerId} < ${order}`);
        return null;
      },
    }));
  };
  (vi.mocked(createOrderPromises) as unknown as ReturnType<typeof vi.fn>).mockImplementation(place);
});

const page = (settings: UserSettings = {}, changes: Partial<ChainPage> = {}): ChainPage => {
  const cache = new QueryClient();
  cache.setQueryData(userSettingsKey, settings);
  return {
    cache,
    setTimestamp: vi.fn(),
    orderQuantity: 65,
    hedgeFlag: false,
    hedgeDistance: 120,
    positionBroker: { id: 1 } as BrokerAccount,
    thirdPartyBroker: 'xts',
    strikePriceMapper: new Map([['24500CE', 45]]),
    instrumentName: 'NIFTY',
    instrumentExpiry: '2026-12-29T14:30:00',
    ...changes,
  };
};
const straddle = { ceStrike: 24_500, peStrike: 24_500, logContext: {} };
const onFirst = () => road.filter((step) => step.startsWith('1')).map((step) => step.slice(2));

describe('the sale of two legs', () => {
  it('sends both at once on every account, with the ids of the chain', async () => {
    await sellOrder(straddle, page({ sell_multiplier: 2 }));
    expect(road.slice(0, 4).sort()).toEqual([
      '1 > SELL 130 CE 24500',
      '1 > SELL 130 PE 24500',
      '2 > SELL 130 CE 24500',
      '2 > SELL 130 PE 24500',
    ]);
    expect(ids).toEqual({ 'SELL 130 PE 24500': 0, 'SELL 130 CE 24500': 45 });
  });

  it.each([
    ['NIFTY', { nifty_hedge_roundoff: 50, sensex_hedge_roundoff: 1000 }, 24_650, 24_350],
    ['NIFTY', {}, 24_620, 24_380],
    ['BANKNIFTY', { nifty_hedge_roundoff: 50, sensex_hedge_roundoff: 100 }, 24_700, 24_300],
  ])('of %s with %j waits for its hedges at %i and %i', async (instrumentName, settings, call, put) => {
    await sellOrder(straddle, page(settings, { hedgeFlag: true, instrumentName }));
    const steps = onFirst();
    expect(steps.slice(0, 2)).toEqual([`> BUY 65 CE ${call}`, `> BUY 65 PE ${put}`]);
    // The put is paired with the call's hedge.
    expect(steps.indexOf('> SELL 65 PE 24500')).toBeGreaterThan(steps.indexOf(`< BUY 65 CE ${call}`));
    expect(steps.indexOf('> SELL 65 CE 24500')).toBeGreaterThan(steps.indexOf(`< BUY 65 PE ${put}`));
  });

  it('buys no hedge where the sale that it is for has been refused', async () => {
    refused = { 1: 'SELL 65 CE 24500' };
    await sellOrder(straddle, page({}, { hedgeFlag: true }));
    expect(onFirst()).toEqual([
      '> BUY 65 PE 24380',
      '< BUY 65 PE 24380',
      '> SELL 65 PE 24500',
      '< SELL 65 PE 24500',
    ]);
    expect(road.filter((step) => step.startsWith('2'))).toHaveLength(8);
  });

  it('keeps the hedge that goes out at the primary alone for a family that sells', async () => {
    refused = { 1: 'SELL 65 CE 24500', 2: 'BUY 65 CE 24620' };
    await sellOrder(straddle, page({}, { hedgeFlag: true }));
    expect(road).toEqual(expect.arrayContaining(['1 > BUY 65 CE 24620', '2 > SELL 65 CE 24500']));
  });

  it('goes before its hedges where the user wants that', async () => {
    await sellOrder(straddle, page({ isSellFirst: 1 }, { hedgeFlag: true }));
    expect(onFirst().slice(0, 2)).toEqual(['> SELL 65 PE 24500', '> SELL 65 CE 24500']);
  });
});

it('buys a put and a call together, each with its id at the feed', async () => {
  await buyOrder({ ...straddle, ceStrike: 24_600 }, page({ buy_multiplier: 3 }));
  expect(onFirst().slice(0, 2)).toEqual(['> BUY 195 PE 24500', '> BUY 195 CE 24600']);
  expect(Object.values(ids)).toEqual([7, 7]);
});

it('says so when a press does not get as far as the orders', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  vi.mocked(getExchangeId).mockRejectedValue(new Error('no lists'));
  expect(await buyOrder(straddle, page())).toBe('successful');
  expect(enqueueSnackbar).toHaveBeenCalledWith(
    'BUY Order Failed for NIFTY CE 24500 and PE 24500, message : no lists',
    { variant: 'error' },
  );
});
