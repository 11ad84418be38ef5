// @vitest-environment jsdom
import { act } from '@testing-library/react';
import { enqueueSnackbar } from 'notistack';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { type Sandbox, startSandbox, type TradingAccount } from '../../sandbox';
import { Refusal } from '../../sandbox/refusal';
import { useExitAddSelectedPosition } from '../execution/page';
import { orderBookOf } from '../execution/placement/underway/accountOrders';
import { quantityOnItsWay, sideOrdersOf } from '../execution/underway';
import { type BrokerAccount, pause, positionsStoryKey, type UserSettings } from '../model';
import { clearAllLocalStorageData } from '../model/page';
import { positionsKey } from '../orderupdates/keys';
import { writeSlTarget } from '../orderupdates/page';
import { InteractiveTestWorker } from '../orderupdates/testing/port';
import { buildPositionGridRows } from '../trading/positions/positionRows';
import { usePositionOrders } from '../trading/positions/usePositionOrders';
import { premiumKinds } from './engines/premium/premiumKinds';
import { useLegsPage } from './engines/steps/legsPage';
import { takeSteps } from './engines/steps/ruleSteps';
import { useExitShare } from './engines/useExitShare';
import { isExitTriggredKey } from './keys';
import { changeMtmRecord } from './mtm/mtmRecords';
import type { PremiumRule } from './records';
import { calendarRules } from './ruleLists';
import { marked } from './ruleMark';
import { openRulesPage } from './testing/rulesPage';

await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));
vi.mock('notistack', async (original) => ({
  ...(await original<object>()),
  closeSnackbar: vi.fn(),
  enqueueSnackbar: vi.fn(),
}));

const ORDERS = 'POST /xts/interactive/orders';

let sandbox: Sandbox;
/** The first is the primary. */
let clients: TradingAccount[] = [];
/** The page of an earlier test still warns of its accounts, ten seconds after its last order. */
const earlierCodes: string[] = [];
let page: Awaited<ReturnType<typeof openRulesPage>>;
let grid: ReturnType<typeof usePositionOrders>;
let bar: ReturnType<typeof useExitAddSelectedPosition>;
let exitShare: ReturnType<typeof useExitShare>;
let steps: ReturnType<typeof useLegsPage>;

const Buttons = () => {
  grid = usePositionOrders();
  bar = useExitAddSelectedPosition();
  exitShare = useExitShare();
  steps = useLegsPage();
  return null;
};

beforeEach(async () => {
  vi.stubGlobal('Worker', InteractiveTestWorker);
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
  vi.mocked(enqueueSnackbar).mockClear();
  sandbox = await startSandbox();
  earlierCodes.push(...clients.map(({ clientCode }) => clientCode));
  clients = [1, 2, 3].map((place) =>
    sandbox.exchange.open('xts', { clientCode: `T${earlierCodes.length + place}` }),
  );
});
afterEach(async () => {
  page.close();
  await sandbox.stop();
  clearAllLocalStorageData();
  vi.unstubAllGlobals();
});

const call = (place: number) => `NIFTY 18AUG2026 CE ${24_500 + 50 * place}`;
const storyOf = (accountId: number) => page.cache.getQueryData(positionsStoryKey(accountId))?.data ?? [];
const rowOf = (symbol: string) => storyOf(1).find((row) => row.tradingSymbol === symbol)!;
const notices = () =>
  vi.mocked(enqueueSnackbar).mock.calls.flatMap(([text, options]) => {
    const { variant, brokerId = '' } = (options ?? {}) as { variant?: string; brokerId?: string };
    return earlierCodes.includes(brokerId) ? [] : { variant, text: `${brokerId}: ${text}` };
  });
const errors = () => notices().flatMap(({ variant, text }) => (variant === 'error' ? text : []));

/** Every account has sold 130 of each option. */
const open = async (symbols: string[], fields?: Partial<BrokerAccount>, settings?: UserSettings) => {
  for (const client of clients)
    for (const symbol of symbols) client.carry(sandbox.market.contract(symbol)!, -130, 1);
  const [primary, ...family] = clients;
  page = await openRulesPage(sandbox, primary!, {
    family,
    fields,
    settings: { isNetWise: 1, exit_all_cooldown: 60, ...settings },
    children: <Buttons />,
  });
  tick();
};

let spot = 24_500;
const tick = () => {
  spot += 2;
  sandbox.market.step({ NIFTY: spot });
  act(() => page.tick());
};

const reachStopLoss = (symbols: string[], qty = '1 E') => {
  for (const symbol of symbols)
    writeSlTarget(page.cache, 'sl', rowOf(symbol).instrumentId, { value: 1, qty });
  tick();
};

const actionsOf = (symbol: string) =>
  buildPositionGridRows([{ ...rowOf(symbol), netQuantity: -130 }], 'Sold', false)[0]!.actions;

/** The ways to exit. Each has decided on its orders when it settles. */
const exits = {
  'stop loss': (symbols: string[]) => reachStopLoss(symbols),
  'row button': (symbols: string[]) => {
    for (const symbol of symbols) grid.exit(actionsOf(symbol), 130);
  },
  'bulk bar': (tradingSymbols: string[]) => bar.exit.mutate({ tradingSymbols }),
  'MTM limit': async () => {
    changeMtmRecord(page.cache, 'SL', { value: '-1', isManual: true });
    tick();
    await vi.waitUntil(() => page.cache.getQueryData(isExitTriggredKey), { interval: 5 });
  },
};
type Exit = keyof typeof exits;

const awayFrom = (client: TradingAccount) => {
  sandbox.faults.set('xts', { kind: 'dropRequest', on: 'socket.io' });
  sandbox.orderStreams.xts.drop(client);
};

const refuseOrders = (client: TradingAccount) =>
  vi.spyOn(client, 'place').mockImplementation(() => {
    throw new Refusal('Invalid Token');
  });

interface Mishap {
  fields?: Partial<BrokerAccount>;
  before?(): unknown;
  /** The second exit waits for this. */
  isDue?(count: number): boolean;
}

const haveOrders = (count: number, some = clients) => some.every(({ orders }) => orders.length >= count);

/** What becomes of the first exit. */
const mishaps: Record<string, Mishap> = {
  unanswered: {
    before: () => {
      sandbox.faults.set('xts', { kind: 'late', on: ORDERS, delay: 700 });
      sandbox.faults.set('xtsorders', { kind: 'late', delay: 700 });
    },
  },
  'waiting in a lane': { fields: { rate_limit: 2 } },
  'refused at the primary': {
    before: async () => {
      refuseOrders(clients[0]!);
      // An account's failures are told once in two seconds, also across tests.
      await pause(2000);
    },
    isDue: (count) => haveOrders(count, clients.slice(1)) && /Order Failed|has failed/.test(errors().join()),
  },
  'rejected and retried by the stream': {
    before: () => {
      for (const client of clients) client.rejects = ({ tag }) => (tag === 'PV' ? 'RMS' : undefined);
    },
    isDue: haveOrders,
  },
  'filled while the streams are away': { before: () => clients.forEach(awayFrom), isDue: haveOrders },
};

const byHand: Exit[] = ['stop loss', 'row button', 'bulk bar'];

/** Each pair has an option of its own. The MTM limit exits all options, so its pairs are tested apart. */
const meetings: [string, [Exit, Exit][]][] = [
  [
    'stop loss, row button and bulk bar',
    byHand.flatMap((first) => byHand.map((second): [Exit, Exit] => [first, second])),
  ],
  ['each of them and then the MTM limit', byHand.map((first) => [first, 'MTM limit'])],
  ['the MTM limit and then each of them', byHand.map((second) => ['MTM limit', second])],
];

const nothingIsOnItsWay = (symbols: string[]) =>
  vi.waitUntil(() =>
    clients.every((_, place) =>
      symbols.every((symbol) => !quantityOnItsWay(page.cache, place + 1, symbol, 'BUY')),
    ),
  );

describe.each(Object.entries(mishaps))('the first exit is %s', (_, { fields, before, isDue }) => {
  test.each(meetings)('%s: no account is turned round, or stays open in silence', async (_, pairs) => {
    const symbols = pairs.map((_, place) => call(place));
    const exitIn = async (turn: 0 | 1) => {
      for (const exit of new Set(pairs.map((pair) => pair[turn]))) {
        await exits[exit](symbols.filter((_, place) => pairs[place]![turn] === exit));
      }
      await pause(0);
    };
    await open(symbols, fields);
    await before?.();
    await exitIn(0);
    if (isDue) await vi.waitUntil(() => isDue(symbols.length), { interval: 5 });
    await exitIn(1);
    await nothingIsOnItsWay(symbols);

    for (const client of clients) {
      expect(Object.values(client.holdings()).filter((net) => net > 0)).toEqual([]);
      if (vi.isMockFunction(client.place))
        expect(errors().join()).toContain(client.credentials.interactiveUserId);
      else expect(client.holdings()).toEqual({});
    }
  });
});

test('an exit that has waited for another one is cut by books that are read after that', async () => {
  await open([call(0)]);
  clients.forEach(awayFrom);
  sandbox.faults.set('xts', { kind: 'dropRequest', on: 'GET' });
  exits['row button']([call(0)]);
  await vi.waitUntil(() => clients.every((client) => Object.keys(client.holdings()).length === 0));
  exits['row button']([call(0)]);
  await nothingIsOnItsWay([call(0)]);
  await pause(1000);
  sandbox.faults.clear();
  await vi.waitUntil(() => rowOf(call(0)).netQuantity === 0, 10_000);
  expect(clients.map(({ orders }) => orders.length)).toEqual([1, 1, 1]);
});

test('a stop loss that is refused beside a smaller exit stands until it has closed the rest', async () => {
  await open([call(0)]);
  for (const client of clients) client.depth = 0;
  grid.exit(actionsOf(call(0)), 65);
  await vi.waitUntil(() => haveOrders(1));
  const refusals = clients.map(refuseOrders);
  exits['stop loss']([call(0)]);
  await vi.waitFor(() => expect(errors().join()).toContain('It is tried again'));
  for (const refusal of refusals) refusal.mockRestore();
  for (const client of clients) {
    client.depth = Number.POSITIVE_INFINITY;
    client.matchAll();
  }
  const areFlat = () => clients.every((client) => Object.keys(client.holdings()).length === 0);
  await vi.waitUntil(() => tick() ?? areFlat(), { interval: 500, timeout: 10_000 });
});

test('an exit of everything by the clock is tried again at the one family account that has refused it', async () => {
  await open([call(0)]);
  const refusal = refuseOrders(clients[2]!);
  void exitShare({ exitQty: 1, logContext: {} });
  // The trader goes on at once.
  await vi.waitUntil(() => rowOf(call(0)).netQuantity === 0, { interval: 5 });
  grid.trade('SELL', call(1), 65, 'Sell');
  await vi.waitFor(() => expect(errors().join()).toContain(`the exit of ${call(0)} has failed`), 10_000);
  refusal.mockRestore();
  await vi.waitUntil(() => clients[2]!.holdings()[call(0)] === undefined);
});

test.each(['1 E', '1/2 E'])(
  'where the primary takes no orders, a stop loss of "%s" is tried again at the one account that has refused it',
  async (qty) => {
    await open([call(0)], {}, { disable_primary: 1 });
    const left = qty === '1 E' ? {} : { [call(0)]: -65 };
    const refusal = refuseOrders(clients[2]!);
    reachStopLoss([call(0)], qty);
    await vi.waitFor(() => expect(errors().join()).toContain('its exit has failed'), 10_000);
    refusal.mockRestore();
    await vi.waitFor(() => expect(clients[2]!.holdings()).toEqual(left), 10_000);
    // Nobody closes more than that, and the level has done its work.
    for (let second = 0; second < 5; second++) {
      tick();
      await pause(1000);
    }
    expect(clients.map((client) => client.holdings())).toEqual([{ [call(0)]: -130 }, left, left]);
    expect(notices().filter(({ text }) => text.includes('triggered'))).toHaveLength(1);
  },
);

test.each(['before', 'with'])(
  'what is bought back %s an exit of everything, unmarked and in a lane, closes neither too much nor too little',
  async (when) => {
    const symbols = [call(0), call(1)];
    await open(symbols, { rate_limit: 1 });
    for (const symbol of symbols) grid.trade('BUY', symbol, 65, 'Buy');
    if (when === 'before') await vi.waitUntil(() => quantityOnItsWay(page.cache, 3, call(1), 'BUY') > 0);
    void exitShare({ exitQty: 1, logContext: {} });
    await vi.waitUntil(() => haveOrders(2));
    await nothingIsOnItsWay(symbols);
    expect(clients.map((client) => client.holdings())).toEqual([{}, {}, {}]);
  },
);

test('one lot in and out is no news, also with accounts that are too small for it', async () => {
  await open([], { multiplier: 0.5 });
  for (const leave of [() => grid.exit(actionsOf(call(0)), 65), () => exits['MTM limit']()]) {
    grid.trade('SELL', call(0), 65, 'Sell');
    await vi.waitUntil(() => rowOf(call(0))?.netQuantity === -65);
    await leave();
    await vi.waitUntil(() => rowOf(call(0)).netQuantity === 0);
  }
  // By then an account that may still be open would have been named.
  await pause(5000);
  expect(notices().filter(({ text }) => text.includes('NIFTY'))).toEqual([]);
  expect(clients.map(({ orders }) => orders.length)).toEqual([4, 0, 0]);
});

/** The accounts that a notice names with this trouble at the option. Accounts with the same trouble share a line. */
const namedAs = (trouble: string) => {
  const lines = errors().flatMap((text) => text.split('\n'));
  const told = lines.filter((line) => line.includes(call(0)) && line.includes(trouble)).join();
  return clients.filter(({ credentials }) => told.includes(credentials.interactiveUserId));
};

test('an exit that rests is withdrawn for a later one, and every account is named while it is open', async () => {
  await open([call(0)]);
  for (const client of clients) client.depth = 0;
  exits['stop loss']([call(0)]);
  await vi.waitUntil(() => haveOrders(1));
  await exits['MTM limit']();
  await vi.waitFor(() => expect(namedAs('waits at the broker for its price')).toEqual(clients), 15_000);
  const states = clients.map(({ orders }) => orders.map(({ status }) => status));
  expect(states).toEqual(clients.map(() => ['cancelled', 'open']));
  for (const client of clients) {
    client.depth = Number.POSITIVE_INFINITY;
    client.matchAll();
    expect(client.holdings()).toEqual({});
  }
});

test('an exit that rests is withdrawn when its position has been closed in another way', async () => {
  await open([call(0)]);
  for (const client of clients) client.depth = 0;
  grid.exit(actionsOf(call(0)), 65);
  await vi.waitUntil(() => haveOrders(1));
  const owner = clients[1]!;
  // By then the program no longer watches over the exit.
  await pause(10_000);
  owner.depth = Number.POSITIVE_INFINITY;
  const contract = sandbox.market.contract(call(0))!;
  owner.place({ contract, side: 'BUY', quantity: 130, limitPrice: 0, triggerPrice: 0, tag: '' });
  owner.depth = 0;
  expect(owner.holdings()).toEqual({});
  await vi.waitFor(() => expect(owner.orders[0]?.status).toBe('cancelled'), 10_000);
  expect(clients.map(({ orders }) => orders.length)).toEqual([1, 2, 1]);
  // A page that is closed before the broker has confirmed the withdrawal would name the account.
  await vi.waitUntil(() => sideOrdersOf(page.cache, 2, call(0), 'BUY').resting() === 0, 10_000);
});

test('an exit that the broker does not withdraw gets none beside it, and the accounts are named', async () => {
  await open([call(0)]);
  for (const client of clients) {
    client.depth = 0;
    vi.spyOn(client, 'cancel').mockImplementation(() => {
      throw new Refusal('Too late');
    });
  }
  exits['row button']([call(0)]);
  await vi.waitFor(() => expect(namedAs('waits at the broker for its price')).toEqual(clients), 15_000);
  tick();
  exits['row button']([call(0)]);
  // By then the broker has been asked in vain to withdraw the exit.
  await pause(7000);
  expect(clients.map(({ orders }) => orders.length)).toEqual([1, 1, 1]);
});

test.each([false, true])(
  'an exit of everything closes what orders are opening (one cancelled: %s)',
  async (isOneOff) => {
    await open([call(0)]);
    for (const client of clients) client.depth = 0;
    grid.trade('SELL', call(1), 130, 'Sell');
    await vi.waitUntil(() => haveOrders(1));
    await exits['MTM limit']();
    await vi.waitUntil(() => haveOrders(2));
    const last = clients.at(-1)!;
    if (isOneOff) last.cancel(last.orders[0]!.id);
    for (const client of clients) {
      client.depth = Number.POSITIVE_INFINITY;
      client.matchAll();
    }
    await vi.waitFor(() => expect(clients.map((client) => client.holdings())).toEqual([{}, {}, {}]));
    await pause(300);
    expect(clients.map(({ orders }) => orders.length)).toEqual([3, 3, isOneOff ? 2 : 3]);
    expect(errors().join()).not.toContain('NIFTY');
  },
);

test('what a rule was to open and has not left never does once its stop loss acts', async () => {
  await open([], { rate_limit: 1 });
  const rule = marked({ formData: [] } as unknown as PremiumRule);
  calendarRules.add(page.cache, rule);
  const take = (name: 'averaging' | 'stop loss', side: 'BUY' | 'SELL') => {
    const orders = [0, 1, 2].map((place) => ({ tradingSymbol: call(place), action: side, netQuantity: 65 }));
    const change = name === 'averaging' ? {} : null;
    void takeSteps(steps, premiumKinds.calendar, rule, [{ name, orders, change, logContext: {} }]);
  };
  take('averaging', 'SELL');
  await vi.waitUntil(() => haveOrders(1));
  take('stop loss', 'BUY');
  await vi.waitUntil(() => haveOrders(2), 5000);
  await pause(3000);
  const sides = clients.map(({ orders }) => orders.map(({ side }) => side));
  expect([sides, errors()]).toEqual([clients.map(() => ['SELL', 'BUY']), []]);
});

test('an exit passes an account by that never held the option, and reaches one whose story is stale', async () => {
  await open([call(0)]);
  const [primary, holder, other] = clients as [TradingAccount, TradingAccount, TradingAccount];
  // Neither story of the family has the row, but one account holds the option all the same.
  for (const client of [primary, holder]) client.carry(sandbox.market.contract(call(1))!, -130, 1);
  await page.cache.refetchQueries({ queryKey: positionsKey(1) });
  await vi.waitUntil(() => rowOf(call(1)));
  exits['row button']([call(1)]);
  await expect.poll(() => holder.holdings()[call(1)]).toBeUndefined();
  const said = () => vi.mocked(enqueueSnackbar).mock.calls.join();
  await vi.waitFor(() => expect(said()).toContain(`holds no ${call(1)} and got no exit`));
  expect(other.orders).toEqual([]);
  expect(errors().filter((text) => text.includes('NIFTY'))).toEqual([]);
});

test.each([
  { what: 'was carried overnight', isOfToday: false, variant: 'warning' },
  { what: 'was sold today', isOfToday: true, variant: 'info' },
])('an account that has had no order for an option may hold it unseen if it $what', async (given) => {
  const [primary] = clients as [TradingAccount];
  const contract = sandbox.market.contract(call(1))!;
  const sale = { contract, side: 'SELL', quantity: 130, limitPrice: 0, triggerPrice: 0, tag: '' } as const;
  if (given.isOfToday) primary.place(sale);
  else primary.carry(contract, -130, 1);
  await open([call(0)]);
  exits['row button']([call(1)]);
  const said = () => notices().filter(({ text }) => text.includes(`holds no ${call(1)} and got no exit`));
  await vi.waitFor(() => expect(said().map(({ variant }) => variant)).toEqual([given.variant]), 15_000);
});

test('after an exit of everything a family account is named that stands on the other side', async () => {
  const [, turned] = clients as [TradingAccount, TradingAccount];
  turned.carry(sandbox.market.contract(call(0))!, 195, 1);
  await open([call(0)]);
  await exits['MTM limit']();
  const user = turned.credentials.interactiveUserId;
  const named = `${user}: ${user} : holds 65 ${call(0)}, which the primary account does not. It got no exit.`;
  await vi.waitFor(() => expect(errors()).toContain(named));
  await nothingIsOnItsWay([call(0)]);
  expect(clients.map((client) => client.holdings())).toEqual([{}, { [call(0)]: 65 }, {}]);
  expect(errors().filter((text) => text.includes('NIFTY'))).toEqual([named]);
});

test('an exit of all sold positions names an order that may still sell, and none that would buy', async () => {
  await open([call(0)]);
  const [primary] = clients as [TradingAccount];
  const contract = sandbox.market.contract(call(1))!;
  for (const [side, limitPrice] of [
    ['SELL', 5000],
    ['BUY', 1],
  ] as const)
    primary.place({ contract, side, quantity: 65, limitPrice, triggerPrice: 0, tag: '' });
  await vi.waitUntil(() => orderBookOf(page.cache, 1)?.open().length === 2);
  changeMtmRecord(page.cache, 'SL', { value: '-1', qty: '1 S', isManual: true });
  tick();
  const named = `SELL 65 ${call(1)} still waits at the broker and may open a position.`;
  await vi.waitFor(() => expect(errors().join()).toContain(named), 20_000);
  expect(errors().join()).not.toContain('BUY 65');
});

test('under direct copy a second exit is not passed on while the copy of the first one waits', async () => {
  await open([call(0)], { isDirectCopy: 1 }, { copyDelay: 3000 });
  exits['row button']([call(0)]);
  await vi.waitUntil(() => rowOf(call(0)).netQuantity === 0, { interval: 5 });
  exits['row button']([call(0)]);
  await vi.waitUntil(() => haveOrders(1));
  await nothingIsOnItsWay([call(0)]);
  expect(clients.map(({ orders }) => orders.length)).toEqual([1, 1, 1]);
  expect(enqueueSnackbar).toHaveBeenCalledWith(`${call(0)} is closed, or is being closed already`, {
    variant: 'info',
  });
});

test.each(['outside', 'unmarked'])(
  'an %s buy-back reaches the family though everything is exited while its copy waits',
  async (kind) => {
    await open([call(0)], { isDirectCopy: 1 }, { copyDelay: 1000 });
    const contract = sandbox.market.contract(call(0))!;
    if (kind === 'unmarked') grid.trade('BUY', call(0), 130, 'Buy');
    else clients[0]!.place({ contract, side: 'BUY', quantity: 130, limitPrice: 0, triggerPrice: 0, tag: '' });
    await vi.waitUntil(() => rowOf(call(0)).netQuantity === 0, { interval: 5 });
    await exitShare({ logContext: {}, exitQty: 1 });
    await pause(2500);
    expect([errors(), clients.map((client) => client.holdings())]).toEqual([[], [{}, {}, {}]]);
  },
);

test('no copy of an outside sale follows an exit of everything that came while it waited', async () => {
  await open([call(0)], {}, { copyDelay: 1000 });
  const [primary, ...family] = clients;
  const contract = sandbox.market.contract(call(1))!;
  primary!.place({ contract, side: 'SELL', quantity: 65, limitPrice: 0, triggerPrice: 0, tag: '' });
  await vi.waitUntil(() => quantityOnItsWay(page.cache, 2, call(1), 'SELL') === 65);
  await exitShare({ logContext: {}, exitQty: 1 });
  await pause(2000);
  expect(family.map(({ orders }) => orders.map((order) => [order.side, order.contract.symbol]))).toEqual(
    family.map(() => [['BUY', call(0)]]),
  );
});

test('a stop loss that moves a sold position sells only where the buy-back has gone through', async () => {
  await open([call(0)]);
  const refusing = clients[1]!;
  refuseOrders(refusing);
  reachStopLoss([call(0)], '1 Away1');
  const moved = { [call(1)]: -130 };
  await vi.waitFor(() => {
    expect(clients.map((client) => client.holdings())).toEqual([moved, { [call(0)]: -130 }, moved]);
    const user = refusing.credentials.interactiveUserId;
    expect(errors().join()).toContain(`${user}: SL of ${call(0)} is passed, but its exit has failed`);
    expect(errors().join()).toContain(`${user} : 130 ${call(1)} not sold`);
  });
  expect(vi.mocked(refusing.place).mock.calls.map(([{ side }]) => side)).not.toContain('SELL');
  expect(quantityOnItsWay(page.cache, 2, call(1), 'SELL')).toBe(0);
});

test('under direct copy a rejected exit is named, and so is one that is filled while the stream is away', async () => {
  await open([call(0)], { isDirectCopy: 1 });
  const [primary] = clients as [TradingAccount];
  const user = primary.credentials.interactiveUserId;
  primary.rejects = () => 'RMS';
  exits['row button']([call(0)]);
  await vi.waitFor(() => expect(errors()).toEqual([`${user}: Order rejected for ${call(0)}, reason: RMS`]));

  primary.rejects = undefined;
  awayFrom(primary);
  exits['row button']([call(0)]);
  await vi.waitFor(() => expect(primary.holdings()).toEqual({}));
  sandbox.faults.clear();
  await vi.waitFor(() =>
    expect(errors()).toContain(`${user}: BUY 130 ${call(0)}: not copied to the family accounts`),
  );
  sandbox.orderStreams.xts.replay(primary);
  await pause(300);
  expect(clients.map(({ orders }) => orders.length)).toEqual([2, 0, 0]);
});
