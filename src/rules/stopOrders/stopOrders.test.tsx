// @vitest-environment jsdom

import { act } from '@testing-library/react';
import { enqueueSnackbar } from 'notistack';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Order, type Sandbox, startSandbox, type TradingAccount } from '../../../sandbox';
import { orderBookKey } from '../../execution';
import { useExitAllPositions, useExitMultiplePositions } from '../../execution/page';
import { pause, positionsStoryKey, type UserSettings, userSettingsKey } from '../../model';
import { clearAllLocalStorageData } from '../../model/page';
import { slTargetKey } from '../../orderupdates';
import { positionsKey } from '../../orderupdates/keys';
import { readSlTarget } from '../../orderupdates/page';
import { writeSlTarget } from '../../orderupdates/positions/slTargetRecords';
import { InteractiveTestWorker } from '../../orderupdates/testing/port';
import { handleResetActiveRules } from '../resetRules';
import { openRulesPage } from '../testing/rulesPage';
import { useSyncBrokerSlOrders } from './stopOrderHooks';

await vi.hoisted(() => import('../../marketdata/testing/nodeSockets'));
vi.mock('notistack', async (original) => ({
  ...(await original<object>()),
  closeSnackbar: vi.fn(),
  enqueueSnackbar: vi.fn(),
}));

const OPTION = 'NIFTY 18AUG2026 CE 24500';

let sandbox: Sandbox;
let client: TradingAccount;
/** The page of an earlier test still warns of its accounts, some seconds after its last order. */
const earlierCodes: string[] = [];
let page: Awaited<ReturnType<typeof openRulesPage>>;
let sync: () => Promise<void>;
let placeLegs: ReturnType<typeof useExitMultiplePositions>['mutateAsync'];
let exitAll: ReturnType<typeof useExitAllPositions>['mutateAsync'];

const Cell = () => {
  sync = useSyncBrokerSlOrders();
  placeLegs = useExitMultiplePositions().mutateAsync;
  exitAll = useExitAllPositions().mutateAsync;
  return null;
};

beforeEach(async () => {
  vi.stubGlobal('Worker', InteractiveTestWorker);
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
  vi.stubGlobal('fetch', vi.fn(fetch));
  vi.mocked(enqueueSnackbar).mockClear();
  sandbox = await startSandbox();
  client = sandbox.exchange.open('xts', { clientCode: `T${earlierCodes.length}` });
});
afterEach(async () => {
  page.close();
  earlierCodes.push(client.clientCode);
  await sandbox.stop();
  clearAllLocalStorageData();
  vi.unstubAllGlobals();
});

const contract = () => sandbox.market.contract(OPTION)!;
const id = () => Number(contract().ids.xts);

/** A trader who has sold the option, with a stop loss twenty rupees away. */
const openPage = async (quantity: number, settings: UserSettings = {}, family: TradingAccount[] = []) => {
  for (const each of [client, ...family]) each.carry(contract(), -quantity, 100);
  page = await openRulesPage(sandbox, client, {
    family,
    settings: { isNetWise: 1, sl_broker: 1, ...settings },
    children: <Cell />,
  });
  // The feed has brought the option's price before anything is ordered.
  act(() => page.tick());
  const stopLoss = Math.round(sandbox.market.price(contract())) + 20;
  act(() => writeSlTarget(page.cache, 'sl', id(), { value: stopLoss, isManual: true, qty: '1 E' }));
  return stopLoss;
};

const waiting = () => client.orders.filter(({ status }) => status === 'waiting');
const termsOf = ({ side, quantity, triggerPrice, tag }: Order) =>
  `${side} ${quantity} @${triggerPrice} ${tag}`;
const notices = () =>
  vi.mocked(enqueueSnackbar).mock.calls.flatMap(([text, options]) => {
    const { brokerId = '' } = (options ?? {}) as { brokerId?: string };
    return earlierCodes.includes(brokerId) ? [] : String(text);
  });
/** Waits until the page has had all its answers, and the time to act on them. */
const answered = async () => {
  const { settledResults } = vi.mocked(fetch).mock;
  await vi.waitUntil(() => settledResults.every(({ type }) => type !== 'incomplete'));
  await pause(300);
};
/** Repeats the run, because it leaves alone what an earlier one has not had answered yet. */
const syncUntil = (check: () => void) =>
  vi.waitFor(async () => {
    await sync();
    check();
  });

test('one stop order stands at the broker, however often and through whatever book it is asked for', async () => {
  const stopLoss = await openPage(130);
  // Nobody tells the page of its orders any more.
  sandbox.faults.set('xts', { kind: 'dropRequest', on: 'socket.io' });
  sandbox.orderStreams.xts.drop(client);
  await Promise.all([sync(), sync(), sync()]);
  await answered();
  await sync();
  await answered();
  await vi.waitFor(() => expect(waiting().map(termsOf)).toEqual([`BUY 130 @${stopLoss} PV SL`]));

  act(() => writeSlTarget(page.cache, 'sl', id(), { value: stopLoss + 5, isManual: true, qty: '1/2 Away1' }));
  for (let run = 0; run < 3; run++) {
    await sync();
    await answered();
  }
  await syncUntil(() => expect(waiting().map(termsOf)).toEqual([`BUY 65 @${stopLoss + 5} PV SLA1`]));
});

test('a stop order waits for the opening: the broker refuses it before, and the program would place no other', async () => {
  sandbox.clock.jump('2026-08-11T09:10:00');
  await openPage(130);
  await sync();
  await answered();
  sandbox.clock.jump('2026-08-11T09:15:00');
  await syncUntil(() => expect(waiting()).toHaveLength(1));
  expect(client.orders).toHaveLength(1);
});

test('the broker carries the stop loss out, and what is left of the position gets another one', async () => {
  const stopLoss = await openPage(260, { predefined_sl: 30, sl_quantity: '1 E' });
  act(() => writeSlTarget(page.cache, 'sl', id(), { value: stopLoss, isManual: true, qty: '1/2 E' }));
  await sync();
  await vi.waitFor(() => expect(waiting()).toHaveLength(1));

  // A market that leaps over the stop finds no buyer for it: nothing happens, here or there.
  client.depth = 0;
  act(() => {
    sandbox.market.step({ NIFTY: 24_700 });
    page.tick();
  });
  await answered();
  expect(notices()).toEqual([]);
  expect(page.cache.getQueryData(slTargetKey('sl', id()))?.data.value).toBe(stopLoss);

  client.depth = Number.POSITIVE_INFINITY;
  act(() => {
    sandbox.market.step({ NIFTY: 24_500 });
    page.tick();
  });
  // Until the page has seen that a stop order was filled, nobody who asks for stop orders may get it a second time.
  const held = () => page.cache.getQueryData(positionsStoryKey(1))?.data[0]?.netQuantity;
  await vi.waitFor(() => expect(held()).toBe(-130), { interval: 2 });
  await sync();
  await vi.waitFor(() => expect(notices()).toEqual([`SL triggered for ${OPTION}`]));
  const price = sandbox.market.price(contract());
  expect(page.cache.getQueryData(slTargetKey('sl', id()))?.data).toEqual({
    value: (price + 30).toFixed(2),
    trailing: false,
    isManual: true,
    qty: '1 E',
  });
  expect(client.holdings()).toEqual({ [OPTION]: -130 });
  const next = Math.round((price + 30) * 20) / 20;
  await vi.waitFor(() => expect(waiting().map(termsOf)).toEqual([`BUY 130 @${next} PV SL`]));
  expect(client.orders).toHaveLength(2);
});

test.each([
  ['rejects', 'Margin exceeds', `Order rejected for ${OPTION}, reason: Margin exceeds`],
  ['cancels', 'The price is out of the current execution range', 'SL Limit Exceeded'],
] as const)(
  'a stop order that the broker %s is not placed again before its level changes',
  async (ends, reason, notice) => {
    const stopLoss = await openPage(130);
    client[ends] = () => reason;
    await sync();
    await syncUntil(() => expect(notices()).toContain(notice));
    const watcher = `SL of ${OPTION} does not stand at the broker: the program watches it while it runs.`;
    await syncUntil(() => expect(notices()).toContain(watcher));
    client[ends] = undefined;
    for (let run = 0; run < 3; run++) await sync();
    await answered();
    expect(client.orders).toHaveLength(1);
    expect(readSlTarget(page.cache, 'sl', id())?.value).toBe(stopLoss);

    act(() => writeSlTarget(page.cache, 'sl', id(), { value: stopLoss + 5, isManual: true, qty: '1 E' }));
    await syncUntil(() => expect(waiting()).toHaveLength(1));
  },
);

test('the program carries out at once what the broker has refused to hold', async () => {
  await openPage(130);
  client.rejects = () => 'Margin exceeds';
  await sync();
  await vi.waitFor(() => expect(client.orders[0]?.status).toBe('rejected'));
  await sync();
  client.rejects = undefined;
  moveTo(24_700);
  await vi.waitFor(() => expect(client.holdings()).toEqual({}));
});

const isListed = (tag: string, times = 1) =>
  JSON.stringify(page.cache.getQueryData(orderBookKey(1)) ?? '').split(tag).length > times;

/** Opens a page whose stop order stands at the broker, and in the page's order book. */
const openWithStopOrder = async () => {
  const stopLoss = await openPage(130);
  await sync();
  await vi.waitUntil(() => isListed('PV SL'));
  // The broker may tell of the order before he answers. Until then it is withdrawn twice.
  await answered();
  return stopLoss;
};

const moveTo = (NIFTY: number) =>
  act(() => {
    sandbox.market.step({ NIFTY });
    page.tick();
  });

/** Repeats a check while the market goes on moving above the stop loss. */
const moving = (check: () => void) => {
  let index = 24_700;
  return vi.waitFor(
    () => {
      moveTo(++index);
      check();
    },
    { timeout: 8000 },
  );
};

const order = (side: 'BUY' | 'SELL', quantity: number, triggerPrice = 0) =>
  client.place({ contract: contract(), side, quantity, limitPrice: triggerPrice, triggerPrice, tag: '' });

const exitLeg = (quantity: number) => ({
  tradingSymbol: OPTION,
  action: 'BUY' as const,
  netQuantity: quantity,
  isExit: true,
});

test('a stop order that the price has leapt over does not fill where the trader moves his stop to', async () => {
  const stopLoss = await openWithStopOrder();
  moveTo(24_700);
  act(() => writeSlTarget(page.cache, 'sl', id(), { value: stopLoss + 500, isManual: true, qty: '1 E' }));
  await syncUntil(() => expect(waiting().map(termsOf)).toEqual([`BUY 130 @${stopLoss + 500} PV SL`]));
  expect(client.holdings()).toEqual({ [OPTION]: -130 });
});

test('beside a primary that takes no orders the program carries the stop loss out itself', async () => {
  await openPage(130, { disable_primary: 1 });
  moveTo(24_700);
  await vi.waitFor(() => expect(notices()).toContain(`SL triggered for ${OPTION}`));
});

test('switched off, the stop orders of the program are taken back, and no others', async () => {
  await openWithStopOrder();
  const foreign = order('BUY', 65, 900);
  act(() => void page.cache.setQueryData(userSettingsKey, { isNetWise: 1, sl_broker: 0 }));
  await vi.waitFor(() => expect(waiting()).toEqual([foreign]));
});

test.each([
  [
    'a target',
    () => {
      writeSlTarget(page.cache, 'target', id(), { value: 9000, qty: '1 E' });
      moveTo(24_490);
    },
  ],
  ['an exit of everything', () => handleResetActiveRules(page.cache, true, async () => ({}), true)],
  ["a rule's exit", () => placeLegs({ orders: [exitLeg(130)] })],
])('%s takes the stop order back without waiting for a fill', async (_, exit) => {
  await openWithStopOrder();
  const cancel = vi.spyOn(client, 'cancel');
  client.depth = 0;
  await exit();
  await vi.waitFor(() => expect(client.orders[0]?.status).toBe('cancelled'));
  expect(cancel).toHaveBeenCalledOnce();
});

test.each([
  ['an exit', true],
  ["a rule's purchase", false],
])('beside %s of a part only the rest keeps its stop order', async (_, isExit) => {
  await openWithStopOrder();
  client.depth = 0;
  await placeLegs({ orders: [{ ...exitLeg(65), isExit }] });
  await vi.waitFor(() => expect(client.orders[0]).toMatchObject({ status: 'waiting', quantity: 65 }));
  await sync();
  expect(waiting()).toHaveLength(1);
});

test('a stop loss stays for what its order has left, which was smaller beside an exit that is refused', async () => {
  const stopLoss = await openWithStopOrder();
  client.rejects = ({ triggerPrice }) => (triggerPrice ? undefined : 'Margin exceeds');
  await exitAll({ exitQty: 0.5 });
  await vi.waitFor(
    () => expect(notices()).toContain(`Order rejected for ${OPTION}, reason: Margin exceeds`),
    4000,
  );
  moveTo(24_700);
  moveTo(24_500);
  await vi.waitFor(() => expect(notices()).toContain(`SL triggered for ${OPTION}`));
  await syncUntil(() => expect(waiting().map(termsOf)).toEqual([`BUY 65 @${stopLoss} PV SL`]));
  expect(client.holdings()).toEqual({ [OPTION]: -65 });
});

test('an exit takes a stop order back also where the order book does not show it yet', async () => {
  await openPage(130);
  sandbox.faults.set('xts', { kind: 'dropRequest', on: 'socket.io' });
  sandbox.orderStreams.xts.drop(client);
  await sync();
  await vi.waitFor(() => expect(waiting()).toHaveLength(1));
  client.depth = 0;
  await placeLegs({ orders: [exitLeg(130)] });
  await vi.waitFor(() => expect(waiting()).toEqual([]));
});

test('an exit in several orders takes each stop order back once', async () => {
  await openPage(260, { order_slice_lot: 1 });
  await syncUntil(() => expect(waiting()).toHaveLength(4));
  await vi.waitUntil(() => isListed('PV SL', 4));
  await answered();
  client.depth = 0;
  const cancel = vi.spyOn(client, 'cancel');
  await placeLegs({ orders: [exitLeg(260)] });
  await vi.waitFor(() => expect(waiting()).toEqual([]));
  expect(cancel).toHaveBeenCalledTimes(4);
});

test.each([
  ['the page sees the price come back', moveTo],
  ['the page does not see that', (NIFTY: number) => sandbox.market.step({ NIFTY })],
])('no exit leaves beside a stop order that has been filled unheard: %s', async (_, comeBackTo) => {
  await openWithStopOrder();
  sandbox.faults.set('xtsorders', { kind: 'late', delay: 1500 });
  moveTo(24_700);
  comeBackTo(24_500);
  expect(client.holdings()).toEqual({});
  await placeLegs({ orders: [exitLeg(130)] });
  expect(client.holdings()).toEqual({});
});

test.each([
  ['when its price had been passed', -25, 24_400],
  ['before its price was passed', 0, 24_500],
])('nor beside one that was placed %s, and that no order book shows yet', async (_, lower, end) => {
  const stopLoss = await openPage(130);
  moveTo(24_500);
  sandbox.faults.set('xtsorders', { kind: 'late', delay: 1500 });
  act(() => writeSlTarget(page.cache, 'sl', id(), { value: stopLoss + lower, isManual: true, qty: '1 E' }));
  await sync();
  await vi.waitUntil(() => client.orders.length > 0);
  await answered();
  if (lower === 0) moveTo(24_700);
  sandbox.market.step({ NIFTY: end });
  expect(client.holdings()).toEqual({});
  await placeLegs({ orders: [exitLeg(130)] });
  expect(client.holdings()).toEqual({});
});

test('an exit of a part leaves once the broker has withdrawn a stop order that no order book shows yet', async () => {
  await openPage(130);
  sandbox.faults.set('xtsorders', { kind: 'late', delay: 1500 });
  await sync();
  await vi.waitUntil(() => client.orders.length > 0);
  await answered();
  moveTo(24_700);
  void placeLegs({ orders: [exitLeg(65)] });
  await vi.waitFor(() => expect(client.holdings()).toEqual({ [OPTION]: -65 }), 3000);
});

test('a stop order that has closed all gets no successor while the positions do not show that yet', async () => {
  await openPage(130, { predefined_sl: 30, sl_quantity: '1 E' });
  await sync();
  await vi.waitUntil(() => isListed('PV SL'));
  sandbox.faults.set('xtsorders', { kind: 'late', on: /trade/, delay: 1500 });
  moveTo(24_700);
  moveTo(24_500);
  await vi.waitFor(() => expect(notices()).toEqual([`SL triggered for ${OPTION}`]));
  await sync();
  await answered();
  expect(client.orders).toHaveLength(1);
});

test('the program exits when the broker has not for 3 s, and only once his order is withdrawn', async () => {
  await openWithStopOrder();
  const isWithdrawn = vi.fn(() => client.orders.at(-1)?.status === 'cancelled');
  const place = client.place.bind(client);
  vi.spyOn(client, 'place').mockImplementation((terms) => {
    isWithdrawn();
    return place(terms);
  });
  moveTo(24_700);
  await pause(2500);
  expect(client.orders).toHaveLength(1);
  await moving(() => expect(client.holdings()).toEqual({}));
  expect(isWithdrawn.mock.results).toEqual([{ type: 'return', value: true }]);
  expect(notices()).toEqual([`SL triggered for ${OPTION}`]);
});

test('no account is turned round when the broker fills his order after all, while it is withdrawn', async () => {
  const other = sandbox.exchange.open('xts');
  await openPage(130, {}, [other]);
  await sync();
  await vi.waitUntil(() => isListed('PV SL'));
  await answered();
  const cancel = client.cancel.bind(client);
  vi.spyOn(client, 'cancel').mockImplementationOnce((orderId) => {
    sandbox.market.step({ NIFTY: 24_500 });
    return cancel(orderId);
  });
  moveTo(24_700);
  await moving(() => expect(client.holdings()).toEqual({}));
  await pause(2000);
  expect(client.orders[0]?.status).toBe('filled');
  expect([client.holdings(), other.holdings()]).toEqual([{}, {}]);
});

test('of a stop loss for half the position, the program closes what the broker has left of it', async () => {
  const stopLoss = await openPage(520);
  act(() => writeSlTarget(page.cache, 'sl', id(), { value: stopLoss, isManual: true, qty: '1/2 E' }));
  await sync();
  await vi.waitUntil(() => isListed('PV SL'));
  await answered();
  client.depth = 65;
  moveTo(24_700);
  moveTo(24_500);
  await vi.waitFor(() => expect(client.holdings()).toEqual({ [OPTION]: -455 }));
  client.depth = Number.POSITIVE_INFINITY;
  moveTo(24_700);
  await moving(() => expect(client.holdings()).toEqual({ [OPTION]: -260 }));
  await answered();
  expect(client.holdings()).toEqual({ [OPTION]: -260 });
});

test('a position that changes its side loses its stop loss and its stop order', async () => {
  await openWithStopOrder();
  order('BUY', 260);
  await vi.waitFor(() => expect(client.orders[0]?.status).toBe('cancelled'));
  expect(readSlTarget(page.cache, 'sl', id())).toBeUndefined();
  expect(client.holdings()).toEqual({ [OPTION]: 130 });
});

test.each([
  ['the page knows nothing', () => {}],
  [
    'the positions show it',
    async () => {
      await page.cache.refetchQueries({ queryKey: positionsKey(1) });
      await vi.waitUntil(() => !page.cache.getQueryData(positionsStoryKey(1))?.data[0]?.netQuantity);
    },
  ],
])(
  'a stop order that has filled unheard begins nothing anew after an exit of everything: %s',
  async (_, know) => {
    const other = sandbox.exchange.open('xts');
    const stopLoss = await openPage(130, {}, [other]);
    act(() => writeSlTarget(page.cache, 'sl', id(), { value: stopLoss, isManual: true, qty: '1 Away1' }));
    await sync();
    await vi.waitUntil(() => isListed('PV SLA1'));
    sandbox.faults.set('xtsorders', { kind: 'late', delay: 1000 });
    sandbox.market.step({ NIFTY: 24_700 });
    // The stop order is limited to its price, and fills when the market comes back.
    sandbox.market.step({ NIFTY: 24_510 });
    await know();
    await exitAll({ exitQty: 1 });
    await pause(2000);
    const sides = [client, other].flatMap(({ orders }) => orders.map(({ side }) => side));
    expect(sides).not.toContain('SELL');
  },
);
