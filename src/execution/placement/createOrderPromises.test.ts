import { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ApiError } from '../../gateway';
import { quoteKey } from '../../marketdata';
import { watchForSleep } from '../../marketdata/page';
import {
  type BrokerAccount,
  brokerAccountsKey,
  indexContractExpirationsKey,
  type PositionsStoryRow,
  positionsStoryKey,
  primaryBrokerKey,
  type UserSettings,
  userSettingsKey,
} from '../../model';
import { getInstrumentData } from '../../model/page';
import { logInfo } from '../../shell/logging/page';
import { afterExits } from '../bulk/afterExits';
import { addAll, exitAllPositions, matchPositions, runBatch } from '../bulk/bulkActions';
import { exitMultiplePositions } from '../flows/exitMultiplePositions';
import { orderBookKey, stopOrderPlacementKey } from '../keys';
import { verifyOrder } from '../orderBook';
import type { OrderLeg, OrderTicket } from '../records';
import { accountOf, CALL, CALL_ID, marketOf, primaryAccount, ticketOf } from '../testing/market';
import { createOrderPromises } from './createOrderPromises';
import { decideOrders } from './decide/decideOrders';
import { takeSnapshot } from './decide/snapshot';
import { registerBookReader, sideOrdersOf } from './underway/accountOrders';
import { registerOrdersLeft } from './underway/exitsLeft';
import { openedSince, settleOrders } from './underway/ordersOnTheirWay';

vi.mock('notistack', () => ({ closeSnackbar: vi.fn(), enqueueSnackbar: vi.fn() }));
vi.mock('../../shell/logging/page', () => ({ logInfo: vi.fn(), logError: vi.fn() }));
vi.mock('../../model/page', async (original) => ({
  ...(await original<object>()),
  getExchangeId: async () => CALL_ID,
}));

const logged = (event: string) => vi.mocked(logInfo).mock.calls.find(([text]) => text === event)?.[1];

/** The main process: answers each channel from here. */
const invoke = vi.fn();
/** All notices, but those that come seconds later for exits that earlier tests have left unanswered. */
const notices = () =>
  vi
    .mocked(enqueueSnackbar)
    .mock.calls.map(([text]) => text)
    .filter((text) => !/has not carried out the exit|waits for its turn/.test(String(text)));
const sent = () =>
  invoke.mock.calls.flatMap(([channel, call]) =>
    channel === 'fetchXtsOrder' ? `${call.broker.id}:${call.reqPayload.orderQuantity}` : [],
  );

const cacheWith = (accounts: BrokerAccount[], settings: UserSettings = {}) => {
  const cache = new QueryClient();
  cache.setQueryData(userSettingsKey, settings);
  cache.setQueryData(brokerAccountsKey, { data: accounts });
  cache.setQueryData(primaryBrokerKey, { ...accounts[0]!, isPaperTrade: settings.isPaperMode === 1 });
  cache.setQueryData(indexContractExpirationsKey, marketOf().contracts);
  cache.setQueryData(quoteKey(CALL_ID), 100);
  return cache;
};

const place = (queryClient: QueryClient, fields: Partial<OrderTicket> = {}) =>
  Promise.all(createOrderPromises(ticketOf({ queryClient, ...fields })));

const failure = (error: Partial<ApiError>) =>
  new Error(`Error invoking remote method 'fetchXtsOrder': ${JSON.stringify({ isError: true, ...error })}`);

const taken = { data: { type: 'success', result: { AppOrderID: 17 } } };

beforeEach(() => {
  vi.stubGlobal('ipcBridge', { invoke });
  vi.spyOn(console, 'error').mockReturnValue();
  invoke.mockReset().mockResolvedValue(taken);
  vi.mocked(enqueueSnackbar).mockReset();
  vi.mocked(logInfo).mockReset();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

describe('live orders', () => {
  it('start at once, or when the caller runs their executors', async () => {
    const cache = cacheWith([primaryAccount(), accountOf(2, { multiplier: 30 })]);
    const [outcome] = await place(cache);
    expect(outcome).toMatchObject({ result: taken, brokerAlias: 'xts' });
    expect(sent()).toEqual(['1:65', '2:1755', '2:195']);

    invoke.mockClear();
    const executors = createOrderPromises({ ...ticketOf({ queryClient: cache }), returnExecutors: true });
    expect(executors.map(({ brokerId }) => brokerId)).toEqual([1, 2, 2]);
    expect(sent()).toEqual([]);
    await executors[1]?.execute();
    expect(sent()).toEqual(['2:1755']);
  });

  it('one account fails alone, and its notices do not pile up', async () => {
    const cache = cacheWith([primaryAccount(), accountOf(3, { tag: 'Aunt', multiplier: 30 })]);
    const refusal = failure({ statusCode: 400, errorData: { description: 'No margin' } });
    invoke.mockImplementation(async (_channel, { broker }) => {
      if (broker.id === 3) throw refusal;
      return taken;
    });
    expect(await place(cache)).toEqual([expect.objectContaining({ result: taken }), null, null]);
    expect(notices()).toEqual([`user3 : BUY Order Failed for ${CALL}, message : No margin`]);
  });

  it('a copy at another strike is named by that strike when it fails', async () => {
    await place(cacheWith([primaryAccount(), accountOf(2, { copy_to: 1 })]));
    const copied = CALL.replace('24500', '24550');
    const reason = `${copied} is not in the instrument list of xts.`;
    expect(notices()).toEqual([`user2 : BUY Order Failed for ${copied}, message : ${reason}`]);
  });

  it.each([
    { isExit: false, orders: ['1:1755'], said: ['user1 is switched off'] },
    { isExit: true, orders: ['1:1755', '1:65'], said: [] },
  ])(
    'an account that is switched off loses what waits in its lane, but no exit ($isExit)',
    async (wanted) => {
      const account = primaryAccount({ rate_limit: 1 });
      const cache = cacheWith([account]);
      const placed = place(cache, { orderQuantity: 1755 + 65, isExit: wanted.isExit });
      await vi.waitUntil(() => sent().length === 1);
      cache.setQueryData(brokerAccountsKey, { data: [{ ...account, copyTradeStatus: 0 }] });
      await placed;
      expect(sent()).toEqual(wanted.orders);
      expect(notices().map((text) => String(text).split(':')[0])).toEqual(wanted.said);
    },
  );

  it.each<{
    what: string;
    side: 'BUY' | 'SELL';
    primary: number;
    family: number;
    /** What each account holds of the new strike already. */
    there?: number;
    moved?: number;
    thirdPartyLowerCopy?: number;
  }>([
    { what: 'a lot where its share is half a lot', side: 'BUY', primary: 65, family: 65 },
    { what: 'two lots where its share is one and a half', side: 'BUY', primary: 195, family: 130 },
    { what: 'what it has sold', side: 'SELL', primary: 65, family: 65 },
    { what: 'nothing where it holds none', side: 'BUY', primary: 65, family: 0 },
    { what: 'a hedge also to where it has one', side: 'BUY', primary: 65, family: 65, there: 65 },
    ...[0, 1].map((thirdPartyLowerCopy) => ({
      what: `nothing it has sold beyond its share of the new strike (${thirdPartyLowerCopy})`,
      ...{ side: 'SELL' as const, primary: 65, family: 65, there: 65, moved: 0, thirdPartyLowerCopy },
    })),
  ])('in a roll a family account moves $what', async (roll) => {
    const { side, primary, family, there = 0, moved = family, thirdPartyLowerCopy } = roll;
    const [next, sign] = [CALL.replace('24500', '24550'), side === 'BUY' ? 1 : -1];
    const primaryBroker = primaryAccount();
    const cache = cacheWith([primaryBroker, accountOf(2, { multiplier: 0.5, thirdPartyLowerCopy })]);
    for (const [id, units] of Object.entries({ 1: primary, 2: family })) {
      const rowOf = (tradingSymbol: string, netQuantity: number) =>
        ({ tradingSymbol, netQuantity }) as PositionsStoryRow;
      const data = [rowOf(CALL, units * sign), rowOf(next, there * sign)];
      cache.setQueryData(positionsStoryKey(Number(id)), { data });
    }
    const exit = { tradingSymbol: CALL, isExit: true, action: side === 'BUY' ? 'SELL' : 'BUY' } as const;
    const legs = [
      { ...exit, netQuantity: primary },
      { tradingSymbol: next, netQuantity: primary, action: side },
    ];
    await exitMultiplePositions({ cache, setTimestamp: () => {}, legs, primaryBroker, isRoll: true });
    const ordered = { BUY: 0, SELL: 0 };
    for (const [, { broker, reqPayload }] of invoke.mock.calls)
      if (broker.id === 2) ordered[reqPayload.orderSide as 'BUY' | 'SELL'] += reqPayload.orderQuantity;
    expect(ordered).toEqual(side === 'BUY' ? { BUY: moved, SELL: family } : { BUY: family, SELL: moved });
  });

  it('a rule that moves neighbours leaves a small account its hedge', async () => {
    const primaryBroker = primaryAccount();
    const cache = cacheWith([primaryBroker, accountOf(2, { multiplier: 0.5 })]);
    const [next, last] = ['24550', '24600'].map((strike) => CALL.replace('24500', strike)) as [
      string,
      string,
    ];
    const rowsOf = (holdings: Record<string, number>) =>
      Object.entries(holdings).map(([tradingSymbol, netQuantity]) => ({ tradingSymbol, netQuantity }));
    for (const [id, holdings] of Object.entries({ 1: { [CALL]: 130, [next]: 65 }, 2: { [CALL]: 65 } }))
      cache.setQueryData(positionsStoryKey(Number(id)), { data: rowsOf(holdings) as PositionsStoryRow[] });
    const legs: OrderLeg[] = [
      { tradingSymbol: CALL, action: 'SELL', netQuantity: 130, isExit: true },
      // What moves here from the first strike, less what moves on to the last one.
      { tradingSymbol: next, action: 'BUY', netQuantity: 65 },
      { tradingSymbol: last, action: 'BUY', netQuantity: 65 },
    ];
    await exitMultiplePositions({ cache, setTimestamp: () => {}, legs, primaryBroker, isRoll: true });
    // The accounts sell at the same time.
    expect(sent().slice(0, 3)).toEqual(['1:65', '1:65', '2:65']);
    expect(sent().slice(3).toSorted()).toEqual(['1:130', '2:65']);
  });

  it('a share of the positions is one of what earlier exits leave', async () => {
    const account = primaryAccount();
    const cache = cacheWith([account]);
    const option = { tradingSymbol: CALL, marketFeedId: CALL_ID, strikePrice: 24_500, derivativeType: 'CE' };
    const row = { ...option, instrument: 'NIFTY', netQuantity: -1040, closedSellQuantity: 1040 };
    cache.setQueryData(positionsStoryKey(1), { data: [row as unknown as PositionsStoryRow] });
    const half = { cache, setTimestamp: () => {}, account, quantity: 0.5, isPercentage: true };
    await exitAllPositions(half);
    await exitAllPositions(half);
    await runBatch({ ...half, action: 'exit' });
    const filters = { instrumentFilters: {}, expiryFilters: {} };
    await matchPositions({ ...half, targetQty: 65, filters });
    await addAll({ ...half, quantity: 1 });
    // By then the position has that size, so nothing is sent.
    await matchPositions({ ...half, targetQty: 130, filters });
    expect(sent()).toEqual(['1:520', '1:260', '1:130', '1:65', '1:65']);
  });

  it('a position that is bought back and sold anew is matched by what it is to be', async () => {
    const cache = cacheWith([primaryAccount()]);
    const row = { tradingSymbol: CALL, netQuantity: -130, closedSellQuantity: 130 } as PositionsStoryRow;
    cache.setQueryData(positionsStoryKey(1), { data: [row] });
    for (const orderSide of ['BUY', 'SELL'] as const) await place(cache, { orderSide, orderQuantity: 130 });
    expect(afterExits(cache, 1, true)(row).netQuantity).toBe(-130);
  });

  it('an exit leaves the family nothing for a sale that a limit has refused the primary', async () => {
    const positionBroker = primaryAccount();
    const cache = cacheWith([positionBroker, accountOf(2)], { max_nifty_qty: 65 });
    for (const [id, netQuantity] of Object.entries({ 1: -65, 2: -130 }))
      cache.setQueryData(positionsStoryKey(Number(id)), {
        data: [{ tradingSymbol: CALL, netQuantity } as PositionsStoryRow],
      });
    sideOrdersOf(cache, 1, CALL, 'SELL').foresee(65);
    await place(cache, { orderSide: 'SELL', isForeseen: true, isSingleOrder: true, positionBroker });
    await place(cache, { isExit: true });
    expect(sent()).toEqual(['1:65', '2:130']);
  });

  it('what a price rule sells is as old as its exit, also where that has waited for its entry', async () => {
    vi.useFakeTimers({ now: new Date('2026-12-28T12:00:00') });
    const positionBroker = primaryAccount();
    const cache = cacheWith([positionBroker]);
    const next = CALL.replace('24500', '24550');
    const show = (sold: number, bought: number) => {
      const totals = { closedSellQuantity: sold, closedBuyQuantity: bought, netQuantity: bought - sold };
      cache.setQueryData(positionsStoryKey(1), {
        data: [{ tradingSymbol: CALL, ...totals } as PositionsStoryRow],
      });
      settleOrders(cache, 1);
    };
    show(65, 0);
    void place(cache, { orderSide: 'SELL' });
    void place(cache, {
      orderQuantity: 130,
      isExit: true,
      priceRule: { code: 'PA', strike: 24550 },
    });
    await vi.advanceTimersByTimeAsync(100);
    const sale = { orderSide: 'SELL', tradingSymbol: next, isSingleOrder: true, positionBroker } as const;
    // An exit of the new option closes all that the rule opens there.
    const exitedAt = performance.now();
    await vi.advanceTimersByTimeAsync(100);
    show(130, 65);
    await vi.advanceTimersByTimeAsync(100);
    for (const orderQuantity of [65, 65]) void place(cache, { ...sale, isForeseen: true, orderQuantity });
    const exit = ticketOf({ queryClient: cache, tradingSymbol: next, isExit: true });
    expect(openedSince(exit, 1, next, exitedAt).newer).toBe(0);
  });

  it.each([
    ['may keep a sale on its way that the exit leaves to the primary', 130, 0],
    ['is named if it keeps one that the exit was to close', 260, 1],
  ])('an account that copies the fills of the primary %s', async (_, orderQuantity, wanted) => {
    vi.useFakeTimers({ now: new Date('2026-12-28T12:00:00') });
    const cache = cacheWith([primaryAccount({ isDirectCopy: 1 }), accountOf(2)]);
    const show = (accountId: number, sold: number, bought: number) => {
      const totals = { closedSellQuantity: sold, closedBuyQuantity: bought, netQuantity: bought - sold };
      cache.setQueryData(positionsStoryKey(accountId), {
        data: [{ tradingSymbol: CALL, ...totals } as PositionsStoryRow],
      });
      settleOrders(cache, accountId);
    };
    registerBookReader(cache, 2, async () => true);
    show(1, 130, 0);
    show(2, 130, 0);
    void place(cache, { orderSide: 'SELL', orderQuantity: 130 });
    void place(cache, { orderQuantity, isExit: true });
    await vi.advanceTimersByTimeAsync(100);
    show(1, 260, orderQuantity);
    void place(cache, { orderSide: 'SELL', orderQuantity: 130, isThirdPartyOrder: true });
    void place(cache, { orderQuantity: 130, isExit: true, isThirdPartyOrder: true });
    await vi.advanceTimersByTimeAsync(100);
    show(2, 260, 130);
    await vi.advanceTimersByTimeAsync(20_000);
    const named = notices().filter((text) => String(text).includes('may still be open'));
    expect(named).toHaveLength(wanted);
    show(2, 260, 260);
    await vi.advanceTimersByTimeAsync(1000);
  });

  it('an exit says so where the sale that it waits for is bought back before it can leave', async () => {
    vi.useFakeTimers({ now: new Date('2026-12-28T12:00:00') });
    const primaryBroker = primaryAccount();
    const cache = cacheWith([primaryBroker]);
    const show = (units: number) => {
      const row = {
        tradingSymbol: CALL,
        closedSellQuantity: units,
        closedBuyQuantity: units,
        netQuantity: 0,
      };
      cache.setQueryData(positionsStoryKey(1), { data: [row as PositionsStoryRow] });
      settleOrders(cache, 1);
    };
    registerBookReader(cache, 1, async () => true);
    show(0);
    void place(cache, { orderSide: 'SELL' });
    const legs = [{ tradingSymbol: CALL, action: 'BUY', netQuantity: 65, isExit: true } as const];
    const exit = { cache, setTimestamp: () => {}, legs, primaryBroker, exitId: undefined };
    void exitMultiplePositions(exit);
    await vi.advanceTimersByTimeAsync(100);
    void place(cache);
    await vi.advanceTimersByTimeAsync(100);
    show(65);
    await vi.advanceTimersByTimeAsync(1000);
    expect([sent(), notices()]).toEqual([
      ['1:65', '1:65'],
      [`Nothing is ordered: no ${CALL} is left to close`],
    ]);
  });

  it('an exit of everything calls off what waits in a lane, and closes what has left', async () => {
    const account = primaryAccount({ rate_limit: 1 });
    const cache = cacheWith([account]);
    const placed = place(cache, { orderSide: 'SELL', orderQuantity: 1755 + 65 });
    await vi.waitUntil(() => sent().length === 1);
    const option = { tradingSymbol: CALL, marketFeedId: CALL_ID, strikePrice: 24_500, derivativeType: 'CE' };
    const row = { ...option, instrument: 'NIFTY', netQuantity: -1755, closedSellQuantity: 1755 };
    cache.setQueryData(positionsStoryKey(1), { data: [row as unknown as PositionsStoryRow] });
    const setTimestamp = () => {};
    const exit = exitAllPositions({ cache, setTimestamp, account, quantity: 1, isPercentage: true });
    await Promise.all([placed, exit]);
    expect(invoke.mock.calls.map(([, { reqPayload }]) => reqPayload)).toMatchObject([
      { orderSide: 'SELL', orderQuantity: 1755 },
      { orderSide: 'BUY', orderQuantity: 1755 },
    ]);
    expect(notices()).toEqual([
      `user1 : its waiting orders for ${CALL} were not sent, as everything is exited.`,
    ]);
  });

  it.each([
    { of: 'sold', netQuantity: -65, exit: 'BUY' },
    { of: 'bought', netQuantity: 65, exit: 'SELL' },
  ])('an exit of everything $of calls off a buy that begins in its moment', async ({ netQuantity, exit }) => {
    const account = primaryAccount();
    const cache = cacheWith([account]);
    await getInstrumentData();
    const option = { tradingSymbol: CALL, marketFeedId: CALL_ID, strikePrice: 24_500, derivativeType: 'CE' };
    const row = { ...option, instrument: 'NIFTY', netQuantity } as unknown as PositionsStoryRow;
    cache.setQueryData(positionsStoryKey(1), { data: [row] });
    const bought = Promise.resolve().then(() => place(cache));
    const action = { cache, setTimestamp: () => {}, account, quantity: 1, isPercentage: true };
    await Promise.all([bought, exitAllPositions(action)]);
    await vi.waitUntil(() => notices().length > 0);
    const orders = invoke.mock.calls.map(([, { reqPayload }]) => reqPayload);
    expect(orders).toMatchObject([{ orderSide: exit, orderQuantity: 65 }]);
    expect(notices()).toEqual([
      `user1 : its waiting orders for ${CALL} were not sent, as everything is exited.`,
    ]);
  });

  it.each([
    { when: 'has filled', shown: 195, bought: ['2:130'] },
    { when: 'is on its way', shown: 65, bought: ['2:65', '2:65'] },
  ])(
    'an exit of everything closes a copy that $when before its primary has sold',
    async ({ shown, bought }) => {
      const family = accountOf(2);
      const cache = cacheWith([primaryAccount(), family]);
      const setStory = (id: number, sold: number) => {
        const option = {
          tradingSymbol: CALL,
          strikePrice: 24_500,
          derivativeType: 'CE',
          instrument: 'NIFTY',
        };
        const row = {
          ...option,
          netQuantity: -sold,
          closedSellQuantity: sold,
        } as unknown as PositionsStoryRow;
        cache.setQueryData(positionsStoryKey(id), { data: sold > 0 ? [row] : [] });
        settleOrders(cache, id);
      };
      setStory(1, 0);
      // The family account's own position, which the primary does not have.
      setStory(2, 65);
      sideOrdersOf(cache, 1, CALL, 'SELL').foresee(130);
      sideOrdersOf(cache, 2, CALL, 'SELL').add({ quantity: 130 }).answered('9');
      setStory(2, shown);
      const action = { cache, setTimestamp: () => {}, account: primaryAccount(), quantity: 1 };
      const exit = exitAllPositions({ ...action, isPercentage: true });
      await new Promise((later) => setTimeout(later, 50));
      setStory(2, 195);
      await exit;
      expect(sent()).toEqual(bought);
      expect(invoke.mock.lastCall?.[1].reqPayload).toMatchObject({ orderSide: 'BUY' });
      expect(notices()).toEqual([
        `user2 : holds -65 ${CALL}, which the primary account does not. It got no exit.`,
      ]);
    },
  );

  it('an exit that waits in its lane is not sent when the position has been closed meanwhile', async () => {
    const cache = cacheWith([primaryAccount({ rate_limit: 1 })]);
    const setStory = (netQuantity: number, closedBuyQuantity: number) =>
      cache.setQueryData(positionsStoryKey(1), {
        data: [{ tradingSymbol: CALL, netQuantity, closedBuyQuantity } as PositionsStoryRow],
      });
    setStory(-1820, 0);
    const placed = place(cache, { orderQuantity: 1820, isExit: true });
    await vi.waitUntil(() => sent().length === 1);
    setStory(0, 1820);
    expect(await placed).toEqual([expect.objectContaining({ result: taken }), null]);
    expect([sent(), notices()]).toEqual([['1:1755'], []]);
    const waitedFor = 'its turn among the orders of the account';
    await vi.waitUntil(() => logged('Exit has waited and finds nothing to close'));
    expect(logged('Exit has waited and finds nothing to close')).toMatchObject({
      waitedFor,
      asked: 65,
      held: 0,
    });
  });

  it.each([
    { event: 'Exit is cut', held: -65, told: { asked: 130, sent: 65, held: -65 } },
    {
      event: 'Exit waits',
      leaving: 130,
      told: { sent: 0, waits: ['130 for other exits that are closing it'], leaving: 130 },
    },
    { event: 'Exit is not sent', token: null, told: { why: 'the account is not logged in', sent: 0 } },
    { event: 'Exit is not sent', stopped: true, told: { why: 'a safe exit has stopped the account' } },
  ])('$event: the log tells why, once the other orders have left', async (scene) => {
    const { event, held = -130, leaving = 0, stopped = false, told, ...fields } = scene;
    const cache = cacheWith([primaryAccount(), accountOf(2, fields as Partial<BrokerAccount>)]);
    for (const [id, netQuantity] of [-130, held].entries())
      cache.setQueryData(positionsStoryKey(id + 1), {
        data: [{ tradingSymbol: CALL, netQuantity } as PositionsStoryRow],
      });
    cache.setQueryData(stopOrderPlacementKey, { 2: stopped });
    if (leaving) sideOrdersOf(cache, 2, CALL, 'BUY').add({ quantity: leaving, isExit: true });
    const linesBefore: unknown[] = [];
    invoke.mockImplementation(async () => {
      linesBefore.push(logged(event));
      return taken;
    });
    await place(cache, { isExit: true, orderQuantity: 130 });
    await vi.waitUntil(() => logged(event));
    expect(logged(event)).toMatchObject({ account: 'user2', exit: `BUY ${CALL}`, ...told });
    expect(linesBefore).toEqual(linesBefore.map(() => undefined));
  });

  it('the log names the accounts that get no exit since they are switched off', async () => {
    const off = [accountOf(3, { copyTradeStatus: 0 }), accountOf(4, { copyTradeStatus: 0, tag: 'Sunil' })];
    const cache = cacheWith([primaryAccount(), accountOf(2), ...off]);
    const event = 'Exit leaves out accounts that are switched off';
    await place(cache, { isExit: true });
    expect(logged(event)).toBeUndefined();
    await vi.waitUntil(() => logged(event));
    expect(logged(event)).toEqual({ accounts: ['user3', 'Sunil'], exit: `BUY ${CALL}` });
  });

  it('an order that has waited in its lane is priced by the market as it is then', async () => {
    const cache = cacheWith([primaryAccount({ rate_limit: 1 })], {
      open_order_type: 'Market Protection',
      limit_price: 10,
    });
    const placed = place(cache, { orderQuantity: 1755 + 65 });
    await vi.waitUntil(() => sent().length === 1);
    cache.setQueryData(quoteKey(CALL_ID), 200);
    await placed;
    expect(invoke.mock.calls.map(([, { reqPayload }]) => reqPayload.limitPrice)).toEqual([110, 220]);
  });

  it.each([
    { what: 'an entry', leaves: false },
    { what: 'a safe exit', isExitSecondary: true, leaves: true },
    { what: 'an order at his own price', orderType: 'Limit' as const, limitPrice: 90, leaves: true },
  ])('if the computer sleeps for ten minutes before it is sent, $what leaves: $leaves', async (scene) => {
    const { what: _, leaves, ...fields } = scene;
    vi.useFakeTimers({ toFake: ['Date'] });
    const endWatch = watchForSleep();
    const placed = place(cacheWith([primaryAccount({ rate_limit: 1 })]), {
      orderQuantity: 1755 + 65,
      ...fields,
    });
    await vi.waitUntil(() => sent().length === 1);
    vi.setSystemTime(Date.now() + 600_000);
    await placed;
    endWatch();
    expect(sent()).toEqual(leaves ? ['1:1755', '1:65'] : ['1:1755']);
  });

  it('an exit that has waited for its entry tells that the broker may have taken it', async () => {
    const cache = cacheWith([primaryAccount()]);
    cache.setQueryData(positionsStoryKey(1), { data: [] });
    await place(cache, { orderSide: 'SELL' });
    invoke.mockRejectedValue(new Error('socket hang up'));
    const [exit] = createOrderPromises({
      ...ticketOf({ queryClient: cache, isExit: true }),
      returnExecutors: true,
    });
    const answer = exit?.execute();
    const row = { tradingSymbol: CALL, netQuantity: -65, closedSellQuantity: 65 } as PositionsStoryRow;
    cache.setQueryData(positionsStoryKey(1), { data: [row] });
    settleOrders(cache, 1);
    expect([await answer, exit?.isUnclear]).toEqual([null, true]);
  });

  it('what the family holds beyond its copy follows when the primary’s exit has filled at its price', async () => {
    const cache = cacheWith([primaryAccount(), accountOf(2)]);
    const setStory = (id: number, netQuantity: number) =>
      cache.setQueryData(positionsStoryKey(id), {
        data: [{ tradingSymbol: CALL, netQuantity, closedBuyQuantity: 0 } as PositionsStoryRow],
      });
    setStory(1, -130);
    setStory(2, -195);
    await place(cache, { orderQuantity: 130, isExit: true, orderType: 'Limit', limitPrice: 90 });
    await new Promise((later) => setTimeout(later, 1100));
    expect(sent()).toEqual(['1:130', '2:130']);
    setStory(1, 0);
    setStory(2, -65);
    await vi.waitFor(() => expect(sent()).toEqual(['1:130', '2:130', '2:65']), 3000);
  });

  it('an exit that waits for a sale closes it at once, whatever a newer roll is yet to sell there', async () => {
    const cache = cacheWith([primaryAccount()]);
    const sales = sideOrdersOf(cache, 1, CALL, 'SELL');
    const show = (sold: number) => {
      const totals = { netQuantity: -sold, closedSellQuantity: sold, closedBuyQuantity: 0 };
      cache.setQueryData(positionsStoryKey(1), {
        data: [{ tradingSymbol: CALL, ...totals } as PositionsStoryRow],
      });
      settleOrders(cache, 1);
    };
    show(0);
    sales.add({ quantity: 130 }).answered('1');
    void place(cache, { orderQuantity: 130, isExit: true });
    await new Promise((later) => setTimeout(later, 10));
    sales.add({ quantity: 260, isQueued: true });
    expect(sent()).toEqual([]);
    show(130);
    await vi.waitFor(() => expect(sent()).toEqual(['1:130']));
  });

  it('what an exit loses in its lane to another one follows when that has filled and a rest is open', async () => {
    const cache = cacheWith([primaryAccount({ rate_limit: 1 })]);
    const setStory = (netQuantity: number, closedBuyQuantity: number) => {
      cache.setQueryData(positionsStoryKey(1), {
        data: [{ tradingSymbol: CALL, netQuantity, closedBuyQuantity } as PositionsStoryRow],
      });
      settleOrders(cache, 1);
    };
    setStory(-1820, 0);
    const placed = place(cache, { orderQuantity: 1820, isExit: true });
    await vi.waitUntil(() => sent().length === 1);
    // One reading lacks a lot that the next one shows again.
    setStory(-1755, 0);
    await placed;
    expect(sent()).toEqual(['1:1755']);
    setStory(-65, 1755);
    await vi.waitFor(() => expect(sent()).toEqual(['1:1755', '1:65']), 3000);
  });

  const holding = (netQuantity: number) => ({
    data: [{ tradingSymbol: CALL, netQuantity } as PositionsStoryRow],
  });

  it.each([
    { id: 2, held: -65, what: 'is named after the last exit', isNamed: true },
    { id: 3, held: -65, what: 'is named also when its positions are read only then', isNamed: true },
    { id: 4, held: -130, what: 'is not named while the primary keeps a rest', isNamed: false },
  ])('an account on the other side than the primary $what', async ({ id, held, isNamed }) => {
    const cache = cacheWith([primaryAccount(), accountOf(id)]);
    const read = async () => Boolean(cache.setQueryData(positionsStoryKey(id), holding(130)));
    registerBookReader(cache, id, read);
    cache.setQueryData(positionsStoryKey(1), holding(held));
    if (id !== 3) await read();
    await place(cache, { isExit: true });
    const notice = `user${id} : holds 130 ${CALL}, which the primary account does not. It got no exit.`;
    expect([sent(), notices()]).toEqual([['1:65'], isNamed ? [notice] : []]);
  });

  it.each(['before', 'after'])(
    'an exit that an earlier page has left at the broker counts, found %s the positions',
    async (when) => {
      const cache = cacheWith([primaryAccount()]);
      const left = { tradingSymbol: CALL, quantity: 65, unfilled: 65 };
      const findOrders = () =>
        registerOrdersLeft(cache, 1, () => [
          { ...left, id: '7', side: 'BUY' },
          { ...left, id: '8', side: 'SELL' },
        ]);
      if (when === 'before') findOrders();
      cache.setQueryData(positionsStoryKey(1), holding(-130));
      settleOrders(cache, 1);
      if (when === 'after') findOrders();
      const { slices } = decideOrders(ticketOf({ orderQuantity: 130, isExit: true }), takeSnapshot(cache));
      expect(slices).toMatchObject([{ quantity: 65 }, { quantity: 65, after: 'withdrawal' }]);
    },
  );

  it.each(['filled before the positions are there', 'cancelled', 'the trader’s own, placed by this page'])(
    'an order that is found at the broker holds no exit back when it is %s',
    (what) => {
      const cache = cacheWith([primaryAccount()]);
      const order = { id: '7', tradingSymbol: CALL, side: 'BUY' as const, quantity: 65, unfilled: 65 };
      const exits = sideOrdersOf(cache, 1, CALL, 'BUY');
      const open = [order];
      if (what.startsWith('the trader'))
        exits.add({ quantity: 65, isExit: true, isAtOwnPrice: true }).answered('7');
      registerOrdersLeft(cache, 1, () => open);
      if (what.startsWith('filled')) open.pop();
      cache.setQueryData(positionsStoryKey(1), holding(-130));
      settleOrders(cache, 1);
      if (what === 'cancelled') exits.takeOff({ ...order, state: 'cancelled' });
      const { slices } = decideOrders(ticketOf({ orderQuantity: 130, isExit: true }), takeSnapshot(cache));
      expect(slices.map(({ quantity, after }) => [quantity, after])).toEqual([[130, undefined]]);
    },
  );

  it.each([
    { what: 'a limit cuts all legs alike', held: [195, 195], asked: [130, 130], isNamed: false },
    { what: 'it cuts one of them further', held: [195, 130], asked: [130, 130], isNamed: true },
    { what: 'it cuts only the larger one', held: [65, 65], asked: [130, 260], isNamed: true },
    { what: 'a share is rounded', multiplier: 1.5, held: [0, 0], asked: [65, 130], isNamed: true },
    { what: 'no share is rounded', multiplier: 2, held: [0, 0], asked: [65, 130], isNamed: false },
  ])('a family account that gets a strategy in another ratio is named: $what', async (strategy) => {
    const { multiplier = 1, held, asked, isNamed } = strategy;
    const cache = cacheWith([primaryAccount(), accountOf(2, { multiplier })], { max_nifty_qty: 260 });
    const legs = [CALL, CALL.replace('CE', 'PE')];
    const data = legs.map((tradingSymbol, leg) => ({ tradingSymbol, netQuantity: held[leg] }));
    cache.setQueryData(positionsStoryKey(2), { data: data as PositionsStoryRow[] });
    const smallestLegLots = { NIFTY: Math.min(...asked) / 65 };
    for (const [leg, tradingSymbol] of legs.entries())
      await place(cache, { tradingSymbol, orderQuantity: asked[leg], smallestLegLots });
    const notice = 'user2 gets the legs in another ratio, by its multiplier or the quantity limit.';
    expect(notices().includes(notice)).toBe(isNamed);
  });

  it.each([
    { of: 'a strategy', id: 5, asked: { orderQuantity: 3510, smallestLegLots: { NIFTY: 54 } } },
    { of: 'a straddle that his own limit has just cut', id: 6, asked: { orderQuantity: 7020 } },
  ])('every refused leg of $of is named, once for all its slices', async ({ id, asked }) => {
    const cache = cacheWith([primaryAccount({ id, interactiveUserId: 'me' })], { max_nifty_qty: 3510 });
    invoke.mockRejectedValue(failure({ statusCode: 400, errorData: { description: 'No margin' } }));
    const legs = [CALL, CALL.replace('CE', 'PE')];
    await Promise.all(legs.map((tradingSymbol) => place(cache, { tradingSymbol, ...asked })));
    const failures = notices().filter((text) => String(text).includes('Failed'));
    expect(failures).toEqual(legs.map((leg) => `me : BUY Order Failed for ${leg}, message : No margin`));
  });

  it('his own limit leaves out one leg, and he hears of it beside another that it has cut', async () => {
    const cache = cacheWith([primaryAccount({ id: 7, interactiveUserId: 'me' })], { max_nifty_qty: 65 });
    const sold = { tradingSymbol: CALL, netQuantity: -65 } as PositionsStoryRow;
    cache.setQueryData(positionsStoryKey(7), { data: [sold] });
    for (const tradingSymbol of [CALL.replace('CE', 'PE'), CALL])
      await place(cache, { tradingSymbol, orderSide: 'SELL', orderQuantity: 130 });
    const cancelled = 'Order Cancelled: NIFTY 65 Limit reached for me';
    expect(notices()).toEqual(['Qty reduced to 65 for me (Max: 65)', cancelled]);
  });

  it.each([
    ['a cut connection', () => Promise.reject(failure({ message: 'socket hang up' })), 'socket hang up'],
    [
      'a main process that is gone',
      () => Promise.reject(new Error('The bridge is closed')),
      'The bridge is closed',
    ],
    [
      'a failure that is no record of the call',
      () => Promise.reject(new Error('Error: {"message":"The worker has ended"}')),
      'The worker has ended',
    ],
    ['an answer without an order', async () => ({ data: '<html>' }), 'The broker did not confirm the order.'],
  ])('%s: never sent again, named in a notice, and the order book read', async (_name, answer, reason) => {
    const cache = cacheWith([primaryAccount({ tag: 'Mine' })]);
    const book = { data: { result: [{ AppOrderID: 17 }] } };
    invoke.mockImplementation((channel) => (channel === 'fetchXtsOrder' ? answer() : Promise.resolve(book)));
    expect(await place(cache, { orderQuantity: 3510 })).toEqual([null, null]);
    expect(sent()).toEqual(['1:1755', '1:1755']);
    const text = expect.stringMatching(`^Mine : BUY 1755 ${CALL} may have been placed, .*${reason}.*check`);
    expect(notices()).toEqual([text, text]);
    await vi.waitFor(() => expect(cache.getQueryData(orderBookKey(1))).toEqual(book));
  });

  it('an option that the account does not list is refused by the page', async () => {
    vi.spyOn(globalThis, 'fetch').mockRejectedValue(new Error('offline'));
    const cache = cacheWith([primaryAccount(), accountOf(4, { brokerServer: 'Kotak', brokerName: 'Kotak' })]);
    expect(await place(cache)).toEqual([expect.objectContaining({ result: taken }), null]);
    expect(sent()).toEqual(['1:65']);
    expect(notices()).toEqual([
      `user4 : BUY Order Failed for ${CALL}, message : ${CALL} is not in the instrument list of Kotak.`,
    ]);
  });
});

describe('paper orders', () => {
  const paper = (fields = {}) => cacheWith([primaryAccount({ id: -1, ...fields })], { isPaperMode: 1 });

  it('are on their way at once and stand in the order book', async () => {
    const cache = paper();
    const executors = createOrderPromises({ ...ticketOf({ queryClient: cache }), returnExecutors: true });
    expect(executors).toMatchObject([{ brokerId: -1, brokerName: 'PaperTrade' }]);
    await vi.waitFor(() => expect(sent()).toEqual(['-1:65']));
    expect(await executors[0]?.execute()).toMatchObject({ brokerAlias: 'PaperTrade' });
    expect(sent()).toEqual(['-1:65']);
    expect(cache.getQueryData(orderBookKey(-1))).toEqual({
      data: {
        data: [
          expect.objectContaining({
            tradingsymbol: CALL,
            instrument_token: String(CALL_ID),
            quantity: '65',
            price: '100',
            order_type: 'MARKET',
            status: 'Execute',
          }),
        ],
      },
    });
  });

  it('are called off by an exit of everything, whose notice calls the account by its name', async () => {
    const cache = paper();
    const account = cache.getQueryData(primaryBrokerKey)!;
    cache.setQueryData(positionsStoryKey(account.id), { data: [] });
    await getInstrumentData();
    const bought = Promise.resolve().then(() => place(cache));
    await exitAllPositions({ cache, setTimestamp: () => {}, account, quantity: 1, isPercentage: true });
    await bought;
    expect(notices()).toContain(
      `PaperTrade : its waiting orders for ${CALL} were not sent, as everything is exited.`,
    );
  });

  it('close no more than there is, where two exits have waited for the same entry', async () => {
    const cache = paper();
    await place(cache, { orderSide: 'SELL' });
    invoke.mockImplementation(async (_channel, { reqPayload }) => {
      if (reqPayload.orderSide === 'BUY') return taken;
      await new Promise((later) => setTimeout(later, 200));
      throw failure({ statusCode: 400, errorData: { description: 'Order refused' } });
    });
    const entry = place(cache, { orderSide: 'SELL' });
    await vi.waitFor(() => expect(sent()).toHaveLength(2));
    cache.setQueryData(positionsStoryKey(-1), {
      data: [{ tradingSymbol: CALL, netQuantity: -130 } as PositionsStoryRow],
    });
    await Promise.all([entry, place(cache, { isExit: true }), place(cache, { isExit: true })]);
    const bought = invoke.mock.calls.filter(([, { reqPayload }]) => reqPayload.orderSide === 'BUY');
    expect(bought).toHaveLength(1);
  });

  it('are not undone by a book that was asked for before them', async () => {
    const cache = paper();
    const books = [{ data: [] }, { data: [{ order_id: 17 }] }].map((data) => ({ data }));
    const answers: (() => void)[] = [];
    invoke.mockImplementation((channel) => {
      if (channel === 'fetchXtsOrder') return Promise.resolve(taken);
      return new Promise((resolve) => answers.push(() => resolve(books.shift())));
    });
    const reading = verifyOrder(cache);
    await vi.waitUntil(() => answers.length === 1);
    await place(cache);
    answers[0]!();
    await vi.waitUntil(() => answers.length === 2);
    answers[1]!();
    await reading;
    expect(cache.getQueryData(orderBookKey(-1))).toEqual({ data: { data: [{ order_id: 17 }] } });
  });

  it('need a price', async () => {
    const cache = paper();
    cache.removeQueries({ queryKey: quoteKey(CALL_ID) });
    expect(await place(cache)).toEqual([null]);
    expect(notices()).toEqual([`BUY Order Failed for ${CALL}, message : PaperTrade requires a limit price.`]);
    expect(cache.getQueryData(orderBookKey(-1))).toBeUndefined();
  });
});
