// @vitest-environment jsdom
import { act } from '@testing-library/react';
import { closeSnackbar, enqueueSnackbar } from 'notistack';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { type Sandbox, startSandbox, type TradingAccount } from '../../../sandbox';
import { Refusal } from '../../../sandbox/refusal';
import { accountSlTargetKey, failedBrokersKey, mtmKey, reconcileIsResetKey } from '../../execution';
import { isStopped, resumeOrders, stopOrders } from '../../execution/page';
import { quantityOnItsWay, quantityResting, refusalOf } from '../../execution/underway';
import { atmValuesKey, quoteKey } from '../../marketdata';
import {
  type BrokerAccount,
  type BrokersAlias,
  followClock,
  pause,
  positionsStoryKey,
  type UserSettings,
  userSettingsKey,
} from '../../model';
import { clearAllLocalStorageData } from '../../model/page';
import { memoryOf } from '../../orderupdates/duties/memory';
import { checkAccountLimits, useBrokerMtmSlTargetExit } from '../engines/accountLimits';
import { runMtmMultiplierRules, useMtmMultiplierRuleRunner } from '../engines/mtmMultiplierRunner';
import { noteMtm } from '../mtm/mtmOfToday';
import type { MtmMultiplierRule } from '../records';
import {
  notices as allNotices,
  LOT,
  openFamilyPage,
  option,
  shortenWaits,
  signInFamily,
  trade,
} from '../testing/familyPage';
import { legFor } from './corrections';
import { accountById } from './family';
import { addMtmMultiplierRule, mtmMultiplierRules } from './mtmMultiplierRules';
import { SafeExit } from './safeExit';

await vi.hoisted(() => import('../../marketdata/testing/nodeSockets'));
vi.mock('notistack', async (original) => ({
  ...(await original<object>()),
  closeSnackbar: vi.fn(),
  enqueueSnackbar: vi.fn(),
}));

const CALL = option('CE', 24_500);
const PUT = option('PE', 24_500);
const OPEN = 'may still be open. Check the order book';
const mismatch = (options: string, count = 1, advice = 'Press "Reconcile".') =>
  `${count} Positions mismatch found for SON. ${options}. ${advice}`;
const exitedAlone = (option: string) =>
  mismatch(option, 1, '"Reconcile" would open it there, against the last exit.');
/** The page of an earlier test still watches over its exits. */
const notices = () => allNotices().filter((text) => !text.endsWith(OPEN));
const IN_LINE = 'All positions are reconciled for SON.';
const FAILED = 'An error occurred while reconciling for SON.';

let sandbox: Sandbox;
let primary: TradingAccount;
/** The family account, with the id 2. */
let member: TradingAccount;
let page: Awaited<ReturnType<typeof openFamilyPage>>;

beforeEach(async () => {
  vi.clearAllMocks();
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
  shortenWaits();
  sandbox = await startSandbox();
  primary = sandbox.exchange.open('xts', { clientCode: 'HEAD' });
  member = sandbox.exchange.open('Kambala', { clientCode: 'SON' });
});
afterEach(async () => {
  page.close();
  clearAllLocalStorageData();
  await sandbox.stop();
  vi.unstubAllGlobals();
});

const open = async (
  settings: UserSettings = {},
  fields: Partial<BrokerAccount> = {},
  children?: ReactNode,
) => {
  const user = await signInFamily(sandbox, [primary, member], (place) => (place ? fields : {}));
  page = await openFamilyPage(sandbox, user.accounts, { settings, children });
};
const account = () => accountById(page.cache, 2)!;
const refuse = (on: string, times?: number) => sandbox.faults.set('kambala', { kind: 'refuse', on, times });

describe('a pass', () => {
  const pass = (isAutoReconcile: boolean) => {
    page.cache.setQueryData(reconcileIsResetKey, false);
    return page.hands.reconcile({ isAutoReconcile });
  };
  const placed = 'Placed 1 reconciliation orders for SON.';
  const on = { autoReconcile: 1 };
  const behind = () => void [trade(primary, CALL, -2), trade(member, CALL, -1)];
  const resting = () => {
    behind();
    member.depth = 0;
    trade(member, PUT, 1);
  };
  const triggered = () => {
    member = sandbox.exchange.open('Zerodha', { clientCode: 'SON' });
    behind();
    member.depth = 0;
    const contract = sandbox.market.contract(PUT)!;
    const price = sandbox.market.price(contract);
    const stop = { contract, side: 'BUY', quantity: LOT, tag: '' } as const;
    member.place({ ...stop, triggerPrice: price + 1, limitPrice: price + 1 });
    for (const NIFTY of [24_400, 24_500]) sandbox.market.step({ NIFTY });
  };

  it.each<
    [what: string, isAuto: boolean, UserSettings, before: () => unknown, later: () => unknown, string[]]
  >([
    ['is silent while nobody has traded', false, {}, () => {}, () => {}, []],
    ['fills an empty account by hand', false, {}, () => trade(primary, CALL, -2), () => {}, [placed]],
    [
      'leaves an empty one alone by itself',
      true,
      on,
      () => trade(primary, CALL, -2),
      () => {},
      ['No open positions found in Secondary broker SON for reconciliation, Please do manual reconciliation'],
    ],
    ['follows an empty primary by hand', false, {}, () => trade(member, CALL, 1), () => {}, [placed]],
    [
      'does not by itself',
      true,
      on,
      () => trade(member, CALL, 1),
      () => {},
      ['No open positions found in primary broker HEAD for reconciliation, Please do manual reconciliation'],
    ],
    [
      'follows a primary that has closed all',
      true,
      on,
      () => [behind(), trade(primary, CALL, 2)],
      () => {},
      [placed],
    ],
    ['only reports without the setting', true, {}, behind, () => {}, [mismatch(CALL)]],
    [
      'names the first of many options',
      true,
      {},
      () => {
        behind();
        for (const strike of [24_600, 24_700, 24_800, 24_900, 25_000]) trade(member, option('CE', strike), 1);
      },
      () => {},
      [mismatch(`${CALL}, CE 24600, CE 24700, CE 24800 and 2 more`, 6)],
    ],
    [
      'waits for a pending order',
      true,
      on,
      resting,
      () => {},
      ['Pending orders found for SON. Skipping reconciliation.'],
    ],
    [
      'and for a stop order that the broker alone knows to be triggered',
      true,
      on,
      triggered,
      () => {},
      ['Pending orders found for SON. Skipping reconciliation.'],
    ],
    ['or not, as the user wishes', true, { ...on, autoPendingReconcile: 1 }, resting, () => {}, [placed]],
    [
      'needs the order book',
      true,
      on,
      behind,
      () => refuse('OrderBook'),
      ['No order book data found for SON. Skipping reconciliation.'],
    ],
    ['takes refused positions for no answer', false, {}, behind, () => refuse('PositionBook'), [FAILED]],
    [
      "ends without the primary's",
      false,
      {},
      behind,
      () => sandbox.faults.set('xts', { kind: 'garbage', on: 'positions' }),
      ['An error occurred while reconciling for HEAD.'],
    ],
    [
      'skips a stopped account',
      false,
      {},
      behind,
      () => stopOrders(page.cache, 2),
      ['Reconciliation stopped for SON as per user exit request.'],
    ],
    [
      'goes by the broker, not by a stale story',
      false,
      {},
      () => [behind(), trade(member, CALL, -1)],
      () => page.cache.setQueryData(positionsStoryKey(2), { data: [] }),
      [IN_LINE],
    ],
  ])('%s', async (_, isAuto, settings, before, later, expected) => {
    before();
    await open(settings);
    later();
    const { length } = member.orders;
    await Promise.all([pass(isAuto), pass(isAuto)]);
    expect(notices()).toEqual(expected);
    expect(member.orders.length - length).toBe(expected[0] === placed ? 1 : 0);
  });

  it.each<[what: string, carried: [number, number], today: [number, number]]>([
    ['trades nothing in line', [-1, -1], [-1, -1]],
    ['opens what is missing', [-1, 0], [0, 1]],
    ['closes what is too much', [0, -2], [-1, 0]],
  ])('%s, also where the position filter hides what was carried overnight', async (_, carried, today) => {
    member = sandbox.exchange.open('xts', { clientCode: 'SON' });
    for (const [place, client] of [primary, member].entries()) {
      if (carried[place]) client.carry(sandbox.market.contract(CALL)!, carried[place] * LOT, 100);
      if (today[place]) trade(client, CALL, today[place]);
      trade(client, PUT, -1);
    }
    const { length } = member.orders;
    const isInLine = member.holdings()[CALL] === primary.holdings()[CALL];
    await open({ ...on, isNetWise: 0 });
    for (const _ of [1, 2, 3]) await pass(true);
    await pass(false);
    expect(notices()).toEqual([...(isInLine ? [] : [placed]), IN_LINE]);
    expect([member.holdings(), member.orders.length - length]).toEqual([primary.holdings(), +!isInLine]);
  });

  it('by itself says nothing of a copy below a lot, nor of an account in line', async () => {
    trade(primary, CALL, -1);
    await open({}, { multiplier: 0.5 });
    await pass(true);
    stopOrders(page.cache, 2);
    await pass(true);
    expect(notices()).toEqual([]);
  });

  it('does not call an account reconciled that keeps its positions at a multiplier of 0', async () => {
    trade(member, CALL, -1);
    await open({}, { multiplier: 0, nifty_multiplier: null });
    await pass(false);
    trade(member, CALL, 1);
    await vi.waitUntil(() => page.cache.getQueryData(positionsStoryKey(2))?.data[0]?.netQuantity === 0);
    await pass(false);
    expect(notices()).toEqual([`Not reconciled for SON: with a multiplier of 0 it keeps ${CALL}.`, IN_LINE]);
  });

  it('by itself is put off in silence by an order that comes meanwhile', async () => {
    behind();
    await open(on);
    const passing = pass(true);
    await page.hands.placeLegs({ orders: [legFor(PUT, LOT)] });
    await passing;
    expect([notices(), member.holdings()[CALL]]).toEqual([[], -LOT]);
  });

  it('by itself tells of an order that puts it off time and again', async () => {
    behind();
    await open({ ...on, autoPendingReconcile: 1 }, { tag: 'Half' });
    member.depth = 0;
    sandbox.faults.set('kambala', { kind: 'late', on: 'PlaceOrder', delay: 3000, times: 1 });
    const placing = page.hands.placeLegs({ orders: [legFor(PUT, LOT)] });
    await vi.waitUntil(() => member.orders.length === 2);
    await pass(true);
    expect(notices()).toEqual([]);
    await pass(true);
    await pass(true);
    expect(notices()).toEqual([expect.stringMatching(/^Pending orders found for Half/)]);
    await placing;
  });

  it('by itself keeps what it has found in one notice until it is gone or closed by hand', async () => {
    behind();
    await open();
    const both = mismatch(`${CALL}, PE 24500`, 2);
    // The page of an earlier test still takes down its own notices.
    vi.mocked(enqueueSnackbar).mockReturnValue('finding');
    const closings = () => vi.mocked(closeSnackbar).mock.calls.filter(([key]) => key === 'finding').length;
    const tradeAndPass = async (option: string, lots: number, net: number) => {
      trade(member, option, lots);
      const rows = () => page.cache.getQueryData(positionsStoryKey(2))?.data ?? [];
      const holds = (row: { tradingSymbol: string; netQuantity: number }) =>
        row.tradingSymbol === option && row.netQuantity === net * LOT;
      await vi.waitUntil(() => rows().some(holds));
      await pass(true);
    };
    for (const _ of [1, 2]) await pass(true);
    expect([notices(), closings()]).toEqual([[mismatch(CALL)], 0]);

    await tradeAndPass(PUT, 1, 1);
    expect([notices().at(-1), closings()]).toEqual([both, 1]);
    vi.mocked(enqueueSnackbar).mock.lastCall![1]!.onClose!(null, 'instructed');
    await pass(true);
    expect(notices()).toHaveLength(2);

    await tradeAndPass(PUT, -1, 0);
    await tradeAndPass(CALL, -1, -2);
    expect([notices().at(-1), closings()]).toEqual([mismatch(CALL), 2]);
    await tradeAndPass(CALL, 1, -1);
    expect(notices()).toEqual([mismatch(CALL), both, mismatch(CALL), mismatch(CALL)]);
    // The notice is gone without another pass.
    trade(member, CALL, -1);
    await vi.waitFor(() => expect(closings()).toBe(3));
  });

  it('does not say "Placed" of a refused correction', async () => {
    behind();
    await open();
    refuse('PlaceOrder');
    await pass(false);
    expect(notices()).toEqual([expect.stringContaining('SELL Order Failed'), FAILED]);
  });

  it.each(['rejects', 'refuses'])(
    'by itself does not go on with what a broker %s, and says why',
    async (how) => {
      behind();
      await open({ ...on, retryOrder: 0 });
      const reason = 'RMS: margin exceeds';
      member.rejects = () => reason;
      const asked = vi.spyOn(member, 'place');
      if (how === 'refuses')
        asked.mockImplementation(() => {
          throw new Refusal(reason);
        });
      await pass(true);
      const sale = { side: 'SELL', tradingSymbol: CALL } as const;
      await vi.waitUntil(() => refusalOf(page.cache, 2, sale) === reason, 15_000);
      const before = asked.mock.calls.length;
      await pass(true);
      const why = `The broker has refused the orders: ${reason}. Press "Reconcile"`;
      expect([notices().at(-1), asked.mock.calls.length]).toEqual([mismatch(CALL, 1, `${why}.`), before]);
      await pass(false);
      expect(asked.mock.calls.length).toBeGreaterThan(before);
    },
  );

  it('closes what the primary does not hold by an exit, which is named while it rests', async () => {
    for (const client of [primary, member]) trade(client, PUT, -1);
    const option = CALL.replace('24500', '24600');
    trade(member, option, 2);
    await open(on);
    member.depth = 0;
    await pass(true);
    expect(notices()).toEqual([placed]);
    await vi.waitFor(
      () => expect(allNotices().join()).toMatch(new RegExp(`SON.*${option}.* ${OPEN}`)),
      15_000,
    );
  });

  it('opens only by hand what an exit has turned round at the primary', async () => {
    for (const client of [primary, member]) trade(client, CALL, -2);
    await open(on);
    sandbox.faults.set('xtsorders', { kind: 'late', delay: 1000 });
    trade(primary, CALL, 2);
    await page.hands.placeLegs({ orders: [{ ...legFor(CALL, 2 * LOT), isExit: true }] });
    await vi.waitFor(() => expect(notices().join()).toContain('has been turned round by an exit'));
    await pass(true);
    expect([member.holdings(), notices().at(-1)]).toEqual([{}, exitedAlone(CALL)]);
    await pass(false);
    expect(member.holdings()).toEqual({ [CALL]: 2 * LOT });
  });

  it.each<[string, () => unknown]>([
    ['refused', () => sandbox.faults.set('xts', { kind: 'refuse', on: 'POST /xts/interactive/orders' })],
    ['rejected', () => Object.assign(primary, { rejects: () => 'RMS' })],
    ['switched off', () => page.cache.setQueryData(userSettingsKey, { ...on, disable_primary: 1 })],
  ])("opens only by hand what an exit has closed while the primary's own is %s", async (_, fail) => {
    for (const client of [primary, member]) trade(client, CALL, -2);
    await open(on);
    fail();
    await page.hands.placeLegs({ orders: [{ ...legFor(CALL, 2 * LOT), isExit: true }] });
    await vi.waitUntil(() => [1, 2].every((id) => !quantityOnItsWay(page.cache, id, CALL, 'BUY')));
    await pass(true);
    expect([member.holdings(), notices().at(-1)]).toEqual([{}, exitedAlone(CALL)]);
    await pass(false);
    expect(member.holdings()).toEqual({ [CALL]: -2 * LOT });
    // From the reconcile by hand on, the exit is forgotten.
    trade(member, CALL, 1);
    await vi.waitFor(async () => {
      await pass(true);
      expect(member.holdings()).toEqual({ [CALL]: -2 * LOT });
    });
  });

  it.each([true, false])(
    'opens what an account has missed, though both have refused an exit before',
    async (isAuto) => {
      for (const client of [primary, member]) {
        trade(client, CALL, -2);
        client.rejects = ({ side }) => (side === 'BUY' ? 'RMS' : undefined);
      }
      await open(on);
      await page.hands.placeLegs({ orders: [{ ...legFor(CALL, LOT), isExit: true }] });
      await vi.waitUntil(() => [1, 2].every((id) => !quantityOnItsWay(page.cache, id, CALL, 'BUY')));
      trade(primary, CALL, -1);
      await vi.waitUntil(
        () => page.cache.getQueryData(positionsStoryKey(1))?.data[0]?.netQuantity === -3 * LOT,
      );
      await pass(isAuto);
      expect(member.holdings()).toEqual({ [CALL]: -3 * LOT });
    },
  );

  it('by itself tells what "Reconcile" would open against the last exit, and that it corrects the others', async () => {
    for (const client of [primary, member]) trade(client, CALL, -2);
    trade(primary, PUT, 1);
    await open();
    Object.assign(primary, { rejects: () => 'RMS' });
    await page.hands.placeLegs({ orders: [{ ...legFor(CALL, 2 * LOT), isExit: true }] });
    await vi.waitUntil(() => [1, 2].every((id) => !quantityOnItsWay(page.cache, id, CALL, 'BUY')));
    const advice = `"Reconcile" corrects the others, but would also open ${CALL} there, against the last exit.`;
    await vi.waitFor(async () => {
      await pass(true);
      expect(notices().at(-1)).toBe(mismatch(`${CALL}, PE 24500`, 2, advice));
    });
  });

  it('opens only by hand what an order has opened at the primary that an exit of everything has left', async () => {
    trade(member, CALL, -1);
    trade(member, CALL, 1);
    primary.depth = 0;
    await open(on);
    await page.hands.placeLegs({
      orders: [{ ...legFor(PUT, -LOT), positionBroker: accountById(page.cache, 1) }],
    });
    await vi.waitUntil(() => !quantityOnItsWay(page.cache, 1, PUT, 'SELL'));
    await page.hands.exitAll({ exitQty: 1 });
    await vi.waitFor(() => expect(allNotices().join()).toContain('waits at the broker'));
    primary.depth = LOT;
    primary.matchAll();
    await vi.waitUntil(() => page.cache.getQueryData(positionsStoryKey(1))?.data[0]?.netQuantity);
    await pass(true);
    expect([member.holdings(), notices().at(-1)]).toEqual([{}, exitedAlone(PUT)]);
    await pass(false);
    expect(member.holdings()).toEqual({ [PUT]: -LOT });
  });

  it("opens nothing that an exit at the primary's broker is still closing", async () => {
    for (const client of [primary, member]) trade(client, CALL, -2);
    await open(on);
    primary.depth = 0;
    await page.hands.placeLegs({ orders: [{ ...legFor(CALL, 2 * LOT), isExit: true }] });
    await vi.waitUntil(() => quantityResting(page.cache, 1, CALL, 'BUY'));
    await pass(true);
    await pass(false);
    expect(member.holdings()).toEqual({});
    expect(notices()).toEqual(['Pending orders found for SON. Skipping reconciliation.']);
    primary.cancelAll();
    await vi.waitUntil(() => !quantityResting(page.cache, 1, CALL, 'BUY'));
    await pass(false);
    expect([member.holdings(), notices().at(-1)]).toEqual([
      {},
      expect.stringContaining('Press "Reconcile" again'),
    ]);
    await pass(false);
    expect(member.holdings()).toEqual({ [CALL]: -2 * LOT });
  });

  it('doubles no copy that rests, nor one that has filled while the positions are late', async () => {
    member = sandbox.exchange.open('Upstox', { clientCode: 'SON' });
    await open();
    member.depth = 0;
    await page.hands.placeLegs({ orders: [legFor(CALL, -2 * LOT)] });
    await vi.waitUntil(() => !quantityOnItsWay(page.cache, 2, CALL, 'SELL'));
    await pass(false);
    const readPositions = vi.spyOn(member, 'readPositions').mockReturnValue([]);
    member.depth = Number.POSITIVE_INFINITY;
    member.matchAll();
    await pass(false);
    const skipped = 'Pending orders found for SON. Skipping reconciliation.';
    const copy = `SELL 130 ${CALL} still waits at the broker: cancel it, or let it fill.`;
    expect([member.orders.length, notices()]).toEqual([1, [`${skipped} ${copy}`, IN_LINE]]);
    readPositions.mockRestore();
    await pass(false);
    expect(notices().at(-1)).toBe(IN_LINE);
  });

  it('closes no more beside an exit without an answer until it is known that the broker never had it', async () => {
    trade(primary, PUT, 4);
    trade(member, PUT, 9);
    await open();
    sandbox.faults.set('kambala', { kind: 'dropRequest', on: 'PlaceOrder' });
    refuse('OrderBook');
    await pass(false);
    await vi.waitUntil(() => quantityResting(page.cache, 2, PUT, 'SELL') === 5 * LOT);
    sandbox.faults.clear();
    await pass(false);
    expect(member.holdings()).toEqual({ [PUT]: 9 * LOT });
    expect(notices().at(-1)).toContain('Pending orders found for SON.');
  });

  it('waits for a copy that has not left', async () => {
    await open();
    sandbox.faults.set('kambala', { kind: 'late', on: 'PlaceOrder', delay: 1500, times: 1 });
    const copies = page.hands.placeLegs({ orders: [legFor(PUT, LOT), legFor(CALL, -LOT)] });
    await vi.waitUntil(() => primary.orders.length === 2);
    await pass(false);
    await copies;
    expect(member.holdings()).toEqual(primary.holdings());
  });

  describe.each(['xts', 'Kambala', 'Greek'])('beside an outside order at %s', (kind) => {
    const halfFilled = () => {
      primary.depth = LOT;
      trade(primary, CALL, -3);
    };
    const late = (delay: number) => () => {
      sandbox.faults.set(`${kind.toLowerCase()}orders`, { kind: 'late', delay });
      trade(primary, CALL, -3);
    };

    it.each([
      ['whose event comes late', late(300)],
      ['whose event comes after the pass', late(120_000)],
      ['that is filled in part', halfFilled],
    ])('%s, adds nothing to its copy', async (_, order) => {
      primary = sandbox.exchange.open(kind as BrokersAlias);
      await open();
      order();
      await pass(false);
      primary.depth = Number.POSITIVE_INFINITY;
      primary.matchAll();
      sandbox.orderStreams.replay(primary);
      await vi.waitUntil(
        () => page.cache.getQueryData(reconcileIsResetKey) && member.holdings()[CALL]! <= -3 * LOT,
      );
      // Leaves time for a copy too many.
      await pause(400);
      expect(member.holdings()).toEqual({ [CALL]: -3 * LOT });
    });
  });

  it('opens what the primary holds, past the strike limit and up to the cap times the multiplier', async () => {
    trade(primary, CALL, -2);
    await open({ max_strike: 3, max_nifty_qty: 130 }, { multiplier: 3 });
    page.cache.setQueryData(atmValuesKey, { NIFTY: { atmPrice: 24_500 } } as never);
    await pass(false);
    expect(member.holdings()).toEqual({ [CALL]: -390 });
  });
});

const Limits = () => void useBrokerMtmSlTargetExit();

describe('a safe exit', () => {
  const hasEnded = () => vi.waitUntil(() => !isStopped(page.cache, 2));
  const failed = () => page.cache.getQueryData(failedBrokersKey)!;
  const CLEARED = 'SON cleared successfully. It does not copy any more.';

  it('by hand leaves a flat account on, and takes no notice of an order from outside', async () => {
    member.depth = 0;
    trade(member, PUT, 1, 'mine');
    await open({}, { tag: 'Half' });
    page.hands.executeSafeExit(account());
    await hasEnded();
    expect([notices(), account().copyTradeStatus]).toEqual([['Half has no open positions'], 1]);
  });

  it('by a limit switches a flat account off, repeats a failed save and says so once', async () => {
    await open({}, { sl: -5000 });
    sandbox.faults.set('pavona', { kind: 'refuse', on: 'brokercredentials', times: 7 });
    page.cache.setQueryData(mtmKey(2), { data: -5001 });
    for (const _ of [1, 2]) {
      page.cache.setQueryData(accountSlTargetKey(2), { sl: -5000 });
      checkAccountLimits(page.cache, page.hands.executeSafeExit);
    }
    await hasEnded();
    expect(notices()).toEqual([
      'SL Triggered for SON',
      expect.stringContaining('not be switched off'),
      CLEARED,
    ]);
    expect(account()).toMatchObject({ copyTradeStatus: 0, sl: null });
  });

  it('goes out without order book and cap, gives up without it, and switches off at the retry', async () => {
    trade(member, CALL, -4);
    await open({ max_nifty_qty: 65 });
    page.cache.setQueryData(positionsStoryKey(2), { data: [] });
    const endFault = refuse('OrderBook');
    page.hands.executeSafeExit(account(), { clearSlTarget: true });
    await vi.waitUntil(() => failed().length);
    expect([member.holdings(), failed()[0]!.details, isStopped(page.cache, 2)]).toEqual([
      {},
      { positions: 1, pendingOrders: 0 },
      true,
    ]);
    endFault();
    page.hands.handleManualRetry(account());
    await hasEnded();
    expect([failed(), member.orders.length, account().copyTradeStatus]).toEqual([[], 2, 0]);
  });

  it('that a limit has begun takes the limit along when the trader calls it off', async () => {
    trade(member, CALL, -2);
    await open({}, { sl: -5000 });
    refuse('PlaceOrder');
    page.cache.setQueryData(mtmKey(2), { data: -5001 });
    const look = () => checkAccountLimits(page.cache, page.hands.executeSafeExit);
    page.cache.setQueryData(accountSlTargetKey(2), { sl: -5000 });
    look();
    await vi.waitUntil(() => failed()?.length);
    page.hands.handleManualCancel(account());
    look();
    await expect.poll(() => account().sl).toBeNull();
    look();
    expect([isStopped(page.cache, 2), failed(), account().copyTradeStatus]).toEqual([false, [], 1]);
    expect(notices()).toContain('SON has no MTM limits any more.');
  });

  it('takes no account for flat whose positions lack a fill', async () => {
    member = sandbox.exchange.open('Upstox', { clientCode: 'SON' });
    await open();
    member.depth = 0;
    await page.hands.placeLegs({ orders: [legFor(CALL, -2 * LOT)] });
    await vi.waitUntil(() => !quantityOnItsWay(page.cache, 2, CALL, 'SELL'));
    const readPositions = vi.spyOn(member, 'readPositions').mockReturnValue([]);
    member.depth = Number.POSITIVE_INFINITY;
    member.matchAll();
    page.hands.executeSafeExit(account(), { switchOffWhenFlat: true });
    await pause(1000);
    readPositions.mockRestore();
    await hasEnded();
    expect([member.holdings(), member.orders.length, notices()]).toEqual([{}, 2, [CLEARED]]);
  });

  it.each(['xts', 'Greek'] as const)(
    'closes what was carried overnight at %s, also where the position filter hides it',
    async (kind) => {
      member = sandbox.exchange.open(kind, { clientCode: 'SON' });
      for (const option of [CALL, PUT]) member.carry(sandbox.market.contract(option)!, -LOT, 100);
      trade(member, CALL, -1);
      trade(member, PUT, 1);
      await open({ isNetWise: 0 });
      page.hands.executeSafeExit(account());
      await hasEnded();
      expect([member.holdings(), member.orders.length, notices()]).toEqual([{}, 3, [CLEARED]]);
    },
  );

  it('does not wait long for the order book', async () => {
    trade(member, CALL, -2);
    await open();
    sandbox.faults.set('kambala', { kind: 'late', on: 'OrderBook', delay: 120_000, times: 1 });
    page.hands.executeSafeExit(account());
    await hasEnded();
    expect([member.holdings(), notices()]).toEqual([{}, [CLEARED]]);
  });

  it('begins at a new limit, though the MTM stands still', async () => {
    trade(member, CALL, -2);
    await open({}, {}, <Limits />);
    page.cache.setQueryData(quoteKey(sandbox.market.contract(CALL)!.ids.xts), 1000);
    await vi.waitUntil(() => page.cache.getQueryData(mtmKey(2))?.data);
    page.cache.setQueryData(accountSlTargetKey(2), { sl: -5000 });
    await expect.poll(notices).toEqual(['SL Triggered for SON', CLEARED]);
  });

  it('outlasts a failed reading', async () => {
    trade(member, CALL, -2);
    await open();
    refuse('PositionBook', 2);
    page.hands.executeSafeExit(account());
    await hasEnded();
    expect([member.holdings(), notices()]).toEqual([{}, [CLEARED]]);
  });

  it('outlasts a failure of its own', async () => {
    trade(member, CALL, -2);
    await open();
    const { cache, hands } = page;
    const placeOrderLegs = vi.fn(hands.placeLegs).mockRejectedValueOnce(new Error('A failure'));
    new SafeExit(account(), () => ({ cache, saveAccount: hands.saveAccount, placeOrderLegs }), vi.fn()).start(
      {},
    );
    await hasEnded();
    expect([member.holdings(), notices()]).toEqual([{}, [CLEARED]]);
  });

  it.each([
    {
      title: 'goes on for as long as it gets on, however slowly',
      /** How many lots of an option the orders trade in a round. */
      lotsIn: (round: number) => (round > 1 && round % 4 === 1 ? 1 : 0),
      ends: [{}, [CLEARED]],
    },
    {
      title: 'gives up where the broker lists now more and now less',
      lotsIn: (round: number) => (round % 2 ? 1 : -1),
      ends: [expect.objectContaining({ [PUT]: -LOT }), []],
    },
  ])('$title', async ({ lotsIn, ends }) => {
    for (const symbol of [CALL, PUT, option('CE', 24_600)]) trade(member, symbol, -1);
    await open();
    const { cache, hands } = page;
    let round = 0;
    let traded = '';
    const placeOrderLegs: typeof hands.placeLegs = async ({ orders }) => {
      const lots = lotsIn(++round);
      if (lots >= 0) traded = orders![0]!.tradingSymbol;
      if (lots) trade(member, traded, lots);
      return 'successful';
    };
    const exit = new SafeExit(
      account(),
      () => ({ cache, saveAccount: hands.saveAccount, placeOrderLegs }),
      vi.fn(),
    );
    exit.start({});
    await vi.waitUntil(() => !isStopped(page.cache, 2) || failed()?.length, 20_000);
    expect([member.holdings(), notices()]).toEqual(ends);
  });

  it('goes out also where the positions have long lacked a trade', async () => {
    trade(member, CALL, -4);
    await open();
    const tradedAt = performance.now() - 11_000;
    const memory = memoryOf(page.cache, 2);
    Object.assign(memory, { tradedAt, lacksFill: () => true });
    page.hands.executeSafeExit(account());
    await vi.waitUntil(() => Object.keys(member.holdings()).length === 0);
    memory.lacksFill = () => false;
    await hasEnded();
  });

  it('ends when paper trading begins', async () => {
    trade(member, CALL, -2);
    await open();
    page.hands.executeSafeExit(account());
    page.cache.setQueryData(userSettingsKey, { isPaperMode: 1 });
    await hasEnded();
    expect([member.orders.length, notices()]).toEqual([1, ['SON cannot be exited: paper trading is on.']]);
  });

  it('drops the orders that have not left, also when the flag is down again', async () => {
    await open({}, { rate_limit: 1 });
    member.once('order', () => {
      stopOrders(page.cache, 2);
      resumeOrders(page.cache, 2);
    });
    const result = await page.hands.placeLegs({
      orders: [legFor(PUT, LOT), legFor(PUT, LOT), legFor(CALL, -LOT)],
    });
    expect([result, primary.orders.length, member.orders.length, notices()]).toEqual([
      'incomplete',
      3,
      1,
      [],
    ]);
  });
});

describe('Cancel All', () => {
  beforeEach(() => {
    for (const client of [primary, member]) {
      client.depth = 0;
      trade(client, CALL, 1);
    }
  });
  const states = () => [primary, member].map(({ orders }) => orders[0]!.status);

  it('cancels on every account, and names one that refuses', async () => {
    await open();
    refuse('CancelOrder', 1);
    await page.hands.cancelAll();
    expect([states(), notices()]).toEqual([
      ['cancelled', 'open'],
      [expect.stringContaining('Cancel All failed for SON')],
    ]);
    await page.hands.cancelAll();
    expect(states()).toEqual(['cancelled', 'cancelled']);
  });

  it('on paper leaves the brokers alone', async () => {
    await open();
    page.cache.setQueryData(userSettingsKey, { isPaperMode: 1 });
    await page.hands.cancelAll();
    expect(states()).toEqual(['open', 'open']);
  });
});

const Runner = () => void useMtmMultiplierRuleRunner();

describe('MTM rules', () => {
  const add = (targetMtm: number, fields: Partial<MtmMultiplierRule>) =>
    addMtmMultiplierRule(page.cache, {
      reachType: 'MTM',
      direction: 'ABOVE',
      secondaryBrokerId: 2,
      targetMtm,
      ...fields,
    } as MtmMultiplierRule);
  const runAt = (mtm: number) => {
    page.cache.setQueryData(mtmKey(1), { data: mtm });
    noteMtm(page.cache, 1, mtm);
    return runMtmMultiplierRules({ cache: page.cache, ...page.hands });
  };

  it('fire once each, also in passes that overlap, and leave the others renumbered', async () => {
    await open({}, { copyTradeStatus: 0, nifty_multiplier: 5 });
    add(-100, {
      actionType: 'ENABLE_AND_SET_MULTIPLIER',
      secondaryMultiplier: '0.5',
      customSensex: true,
      sensexMultiplier: 2,
    });
    add(900, { secondaryMultiplier: 3 });
    add(200, { secondaryBrokerId: 7, secondaryMultiplier: 3 });
    for (const mtm of [-200, 0]) await runAt(mtm);
    expect(notices()).toEqual([]);
    await Promise.all([runAt(200), runAt(200)]);
    expect(notices().toSorted()).toEqual([
      'MTM Rule Triggered & Removed: Enabled SON & set multiplier to 0.5, Sensex: 2 (Primary MTM +200 reached target -100). If its session has ended, only you can log it in: generate its token',
      'MTM Rule could not be applied to Broker #7 and is removed (Primary MTM +200 reached target +200)',
    ]);
    expect(account()).toMatchObject({
      copyTradeStatus: 1,
      multiplier: 0.5,
      nifty_multiplier: null,
      sensex_multiplier: 2,
    });
    expect(mtmMultiplierRules(page.cache)).toMatchObject([{ id: '1', targetMtm: 900 }]);
    await vi.waitUntil(() => sandbox.orderStreams.isHeard(member));
  });

  it('log the account in that they enable, while the next one acts already', async () => {
    member = sandbox.exchange.open('xts', { clientCode: 'SON' });
    await open({}, { copyTradeStatus: 0 });
    const token = account().token;
    sandbox.faults.set('xts', { kind: 'late', on: 'user/session', delay: 500 });
    add(100, { actionType: 'ENABLE_AND_SET_MULTIPLIER', secondaryMultiplier: '0.5' });
    add(100, { secondaryMultiplier: '2' });
    await runAt(200);
    expect([notices().length, account().token]).toEqual([2, token]);
    await expect.poll(() => account().token).not.toEqual(token);
    expect(account()).toMatchObject({ copyTradeStatus: 1, multiplier: 2 });
  });

  it('of an earlier day act once the MTM has been on their side', async () => {
    const at = (text: string) => followClock({ time: new Date(text).getTime(), at: Date.now(), rate: 1 });
    onTestFinished(() => followClock());
    at('2026-08-10T12:00');
    await open({}, {});
    add(1000, { direction: 'BELOW', secondaryMultiplier: '0.5', secondaryBrokerName: 'SON' });
    await runAt(5000);
    at('2026-08-11T09:10');
    await runAt(5000);
    at('2026-08-11T09:20');
    vi.mocked(enqueueSnackbar).mockReturnValueOnce('it waits');
    for (const mtm of [-50, -60]) await runAt(mtm);
    expect(notices()).toEqual([
      "Today's MTM has not been above the level +1,000 of the MTM rule for SON. The rule acts once it has.",
    ]);
    for (const mtm of [1100, 900]) await runAt(mtm);
    expect(closeSnackbar).toHaveBeenCalledWith('it waits');
    expect(notices()[1]).toContain('Set SON multiplier to 0.5 (Primary MTM +900 reached target +1,000)');
  });

  it('go when the trading mode changes', async () => {
    await open({}, {}, <Runner />);
    add(900, { secondaryMultiplier: 3 });
    act(() => void page.cache.setQueryData(userSettingsKey, { isPaperMode: 1 }));
    await expect.poll(notices).toEqual(['Trading mode switched: active MTM rules have been removed.']);
    expect(mtmMultiplierRules(page.cache)).toEqual([]);
  });
});
