// @vitest-environment jsdom
// Short days of trades, each drawn from its seed, on which the figures on the screen are compared with the brokers'
// fills.
// SEEDS=1-100 or SEEDS=7,19 chooses the days.
import { expect, test, vi } from 'vitest';
import { type Contract, type Sandbox, startSandbox, type TradingAccount } from '../../sandbox';
import { computeBrokerTotals } from '../dashboard/positionswindow/figures';
import { mtmKey, unrealizedMtmKey } from '../execution';
import { getBrokerWisePositions } from '../execution/page';
import { BrokersAlias, brokerAccountsKey, positionsStoryKey, type UserSettings } from '../model';
import { clearAllLocalStorageData } from '../model/page';
import { LIVE_KINDS, openPlainDesktop } from '../orderupdates/testing/liveAccounts';
import { caculateLossAndProfit } from '../strategies/payoff/caculateLossAndProfit';
import { positionValueKey } from './keys';
import { type Dice, diceFor } from './testing/common/dice';
import { drawOwnSettings, type Unjudged } from './testing/common/ownSettings';
import { prepareDays } from './testing/common/page';
import { guardSurroundings, pass } from './testing/common/pageLife';
import { chosenSeeds } from './testing/common/seeds';
import { delayPositions } from './testing/common/weather';
import { type DayDesk, openDesk } from './testing/days/desk';
import type { Day } from './testing/days/plan';
import {
  gainOf,
  hideCarried,
  hidesCarried,
  netOf,
  sum,
  tradedOptions,
  trueMtm,
} from './testing/figures/truth';
import { watchNotices } from './testing/lives/board';
import { payoffLegs } from './ticks/satelliteWindows';

vi.setConfig({ testTimeout: 600_000 });
await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));

/** How far a figure may be off, in rupees: some brokers round the average price to a paisa, and the market trembles. */
const NEAR = 40;

type Figures = Record<string, number | undefined>;

const shownFigures = ({ cache: cacheOf, clients }: DayDesk): Figures => {
  const cache = cacheOf()!;
  const accounts = getBrokerWisePositions(cache.getQueryData(brokerAccountsKey)!.data, cache);
  const totals = computeBrokerTotals(accounts, true);
  const value = cache.getQueryData(positionValueKey);
  const figures: Figures = {
    'total MTM': totals.totalMtm,
    'total sold': totals.totalSoldQty,
    'total bought': totals.totalBoughtQty,
    'total value': totals.totalPosValueSum,
    turnover: totals.totalTurnOverValue,
    'Pos. Value': value?.netValue,
    'Net Value': value?.avgPosValue,
  };
  for (const [place, { clientCode: name }] of clients.entries()) {
    const id = place + 1;
    figures[`${name} MTM`] = cache.getQueryData(mtmKey(id))?.data;
    figures[`${name} free margin`] = Number(accounts[place]!.margins?.available);
    for (const row of cache.getQueryData(positionsStoryKey(id))?.data ?? []) {
      const { tradingSymbol: symbol, netQuantity, openTradePrice, realizedMtm } = row;
      figures[`${name} ${symbol} net`] = netQuantity;
      figures[`${name} ${symbol} average`] = openTradePrice;
      figures[`${name} ${symbol} P&L`] = netQuantity
        ? cache.getQueryData(unrealizedMtmKey(symbol, id))
        : realizedMtm;
    }
  }
  return figures;
};

const trueFigures = (clients: readonly TradingAccount[]): Figures => {
  const [primary] = clients as [TradingAccount];
  const { market } = primary;
  const own = tradedOptions(primary);
  const all = clients.flatMap(tradedOptions);
  const worthOf = (option: (typeof all)[number]) => -netOf(option) * market.price(option.contract);
  const figures: Figures = {
    'total MTM': sum(clients, trueMtm),
    'total sold': sum(all, (option) => Math.max(-netOf(option), 0)),
    'total bought': sum(all, (option) => Math.max(netOf(option), 0)),
    'total value': sum(all, worthOf),
    turnover: sum(all, ({ paid, taken }) => paid + taken),
    'Pos. Value': sum(own, worthOf),
    'Net Value': sum(own, ({ paid, taken }) => taken - paid),
  };
  for (const client of clients) {
    const { clientCode: name, funds, marginUsed } = client;
    figures[`${name} MTM`] = trueMtm(client);
    figures[`${name} free margin`] = funds - marginUsed;
    for (const option of tradedOptions(client)) {
      const { contract, bought, paid, sold, taken } = option;
      const net = netOf(option);
      figures[`${name} ${contract.symbol} net`] = net;
      figures[`${name} ${contract.symbol} average`] = net && (net > 0 ? paid / bought : taken / sold);
      figures[`${name} ${contract.symbol} P&L`] = gainOf(client)(option);
    }
  }
  return figures;
};

/** The underlyings whose highest profit or loss, or a break-even, is wrong. The true ones are sought at every price. */
const payoffErrors = ({ cache, clients }: DayDesk): string[] => {
  const legs = payoffLegs(cache()!.getQueryData(positionsStoryKey(1))?.data ?? []);
  return ['NIFTY', 'SENSEX'].filter((underlying) => {
    const held = tradedOptions(clients[0]!).filter(
      (option) => netOf(option) !== 0 && option.contract.underlying.name === underlying,
    );
    const profitAt = (price: number) =>
      sum(held, (option) => {
        const { contract, bought, paid, sold, taken } = option;
        const inMoney = contract.type === 'CE' ? price - contract.strike : contract.strike - price;
        const average = netOf(option) > 0 ? paid / bought : taken / sold;
        return netOf(option) * (Math.max(inMoney, 0) - average);
      });
    const curve = Array.from({ length: 200_000 }, (_, price) => profitAt(price));
    const signs = curve.filter((profit) => Math.abs(profit) > NEAR).map(Math.sign);
    const crossings = signs.filter((sign, place) => place > 0 && sign !== signs[place - 1]).length;
    // From one whole price to the next the profit changes by no more than this.
    const step = sum(held, (option) => Math.abs(netOf(option)));
    const shown = caculateLossAndProfit(legs.filter(({ instrumentName }) => instrumentName === underlying));
    const most = curve.reduce((one, other) => Math.max(one, other));
    const least = curve.reduce((one, other) => Math.min(one, other), 0);
    const isRight =
      held.length === 0 ||
      ((shown.hasUnlimitedProfit || Math.abs(shown.maxProfit - most) < NEAR) &&
        (shown.hasUnlimitedLoss || Math.abs(shown.maxLoss - least) < NEAR) &&
        shown.breakevenPoints.length >= crossings &&
        shown.breakevenPoints.every(({ price }) => Math.abs(profitAt(price)) <= step));
    return !isRight;
  });
};

const errorsOf = (desk: DayDesk): string[] => {
  const [shown, truth] = [shownFigures(desk), trueFigures(desk.clients)];
  const names = new Set([...Object.keys(shown), ...Object.keys(truth)]);
  const isWrong = (name: string) => {
    const isWhole = /net$|sold|bought/.test(name);
    const tolerance = isWhole ? 0 : /average/.test(name) ? 0.011 : /total/.test(name) ? 3 * NEAR : NEAR;
    return !(Math.abs((shown[name] ?? Number.NaN) - (truth[name] ?? Number.NaN)) <= tolerance);
  };
  return [...names].filter(isWrong).map((name) => `${name}: ${shown[name]}, in truth ${truth[name]}`);
};

/** Lets the market tremble until it rests or is moved. Every MTM has to be one that was true a moment ago. */
const watchMtm = ({ market }: Sandbox, { cache, clients }: DayDesk) => {
  const errors: string[] = [];
  let spot = 24_500;
  let tremor = 0.05;
  let isResting = false;
  let truths = clients.map((client) => [trueMtm(client)]);
  const step = () => {
    if (isResting) return;
    tremor = -tremor;
    market.step({ NIFTY: spot + tremor, SENSEX: (spot + tremor) * (80_000 / 24_500) });
    truths = clients.map((client, place) => [trueMtm(client), ...truths[place]!.slice(0, 2)]);
  };
  const look = () => {
    for (const [place, { clientCode }] of clients.entries()) {
      const shown = cache()?.getQueryData(mtmKey(place + 1))?.data;
      // The MTM is 0 while a price is missing.
      if (!shown || truths[place]!.some((truth) => Math.abs(truth - shown) < 3 * NEAR)) continue;
      errors.push(`${clientCode} MTM for a moment: ${shown}, in truth ${truths[place]![0]}`);
    }
  };
  const timers = [setInterval(step, 1000), setInterval(look, 50)];
  return {
    errors,
    rest: () => {
      isResting = true;
    },
    move: (points: number) => {
      isResting = false;
      spot += points;
      step();
    },
    end: () => timers.forEach(clearInterval),
  };
};

const tradeAWhile = async (clients: TradingAccount[], options: Contract[], { pick, between }: Dice) => {
  for (let count = 0; count < 5; count++) {
    const [client, contract] = [pick(clients), pick(options)];
    const { lotSize } = contract.underlying;
    client.depth = pick([lotSize, 2 * lotSize, Number.POSITIVE_INFINITY]);
    const terms = { limitPrice: 0, triggerPrice: 0, tag: pick(['', 'PV']) };
    client.place({ contract, side: pick(['BUY', 'SELL']), quantity: between(1, 4) * lotSize, ...terms });
    await pass(between(0, 700));
  }
  for (const client of clients) client.depth = Number.POSITIVE_INFINITY;
};

/** Nothing may trade by itself while the figures are read, and the position filter has dice of its own. */
const unjudged: Unjudged = {
  except: ['stop loss', 'stops at the broker', 'target', 'MTM limits', 'reconciles', 'position filter'],
};

prepareDays();
const seeds = chosenSeeds('1-8,13,14');

const hasFilter = (broker?: BrokersAlias) => broker === BrokersAlias.XTS || broker === BrokersAlias.GREEK;

/** Begins a day on which each account opens as `prepare` leaves it; the first is the primary. */
const beginDay = async (
  seed: number,
  kinds: readonly (BrokersAlias | undefined)[],
  prepare: (client: TradingAccount, sandbox: Sandbox) => void,
  settings: UserSettings = { isNetWise: 1 },
) => {
  const sandbox = await startSandbox({ seed });
  const closeDesktop = openPlainDesktop();
  guardSurroundings();
  const open = sandbox.exchange.open.bind(sandbox.exchange);
  sandbox.exchange.open = (...terms) => {
    const client = Object.assign(open(...terms), { funds: 1e9 });
    // Only a broker with a position filter can leave out what was carried in, and the primary's filter counts for all.
    const isFiltered = settings.isNetWise === 0 && [kinds[0], client.broker].every(hasFilter);
    if (isFiltered) hideCarried(client);
    prepare(client, sandbox);
    return client;
  };
  const accounts = kinds.map((brokerName, place) => ({
    brokerName,
    ...(place === 0 && { role: 'primary' }),
  }));
  const desk = await openDesk(sandbox, { seed, accounts, settings } as Partial<Day> as Day);
  await desk.awaitPage();
  const mtm = watchMtm(sandbox, desk);
  const end = async () => {
    mtm.end();
    desk.close();
    await pass(5000);
    closeDesktop();
    await Promise.all([sandbox.stop(), pass(1000)]);
    clearAllLocalStorageData();
  };
  return { sandbox, desk, mtm, end };
};

test.each(seeds)('on day %i every figure is what the fills come to', async (seed) => {
  const dice = diceFor('course', seed);
  const { pick, between, chance } = dice;
  const kinds = [0, 3, 5].map((step) => LIVE_KINDS[(seed + step) % LIVE_KINDS.length]);
  let options: Contract[] = [];
  const own = diceFor('own settings of figures', seed);
  const settings = {
    ...(own.chance(0.5) && drawOwnSettings(own, unjudged)),
    isNetWise: +diceFor('position filter', seed).chance(0.5),
  };
  const carryIn = (client: TradingAccount, { market }: Sandbox) => {
    const near = market.contracts.filter(({ underlying: { name }, strike, expiryWord }) =>
      name === 'NIFTY'
        ? Math.abs(strike - 24_500) <= 300 && /^1[18]AUG/.test(expiryWord)
        : name === 'SENSEX' && Math.abs(strike - 80_000) <= 300 && /^13AUG/.test(expiryWord),
    );
    if (options.length === 0) options = [...new Set(Array.from({ length: 8 }, () => pick(near)))];
    // An order that closes a hidden position has no result of its own, so other options are carried in.
    const others = near.filter((contract) => !options.includes(contract)).slice(0, options.length);
    for (const contract of hidesCarried(client) ? others : options) {
      const units = pick([-3, -2, -1, 1, 2]) * contract.underlying.lotSize;
      if (chance(0.3)) client.carry(contract, units, between(40, 4000) / 20);
    }
  };
  const { desk, mtm, end } = await beginDay(seed, kinds, carryIn, settings);
  try {
    for (let round = 0; round < 5; round++) {
      mtm.move(between(-40, 40));
      await pass(3000);
      await tradeAWhile(desk.clients, options, dice);
      if (round === 2) await desk.reload();
      await pass(8000);
      // The MTM of an account that alone holds an option is a second old.
      mtm.rest();
      await pass(1500, () => errorsOf(desk).length === 0);
      expect([...errorsOf(desk), ...payoffErrors(desk), ...mtm.errors], `${kinds}, round ${round}`).toEqual(
        [],
      );
    }
  } finally {
    await end();
  }
});

/** An option of an expiry that the chain does not show. */
const SYMBOL = 'NIFTY 18AUG2026 CE 24800';
const lots = (count: number, { market }: TradingAccount) => {
  const contract = market.contract(SYMBOL)!;
  return { contract, quantity: count * contract.underlying.lotSize };
};
const carryShort = (client: TradingAccount) => {
  const { contract, quantity } = lots(2, client);
  client.carry(contract, -quantity, 60);
};

test.each([
  { kind: 'refuse', status: 500 },
  { kind: 'late', delay: 60_000 },
] as const)('a held option without room at XTS is priced, or a notice names it: $kind', async (fault) => {
  const { sandbox, desk, mtm, end } = await beginDay(1, [BrokersAlias.XTS], (client, { feeds }) => {
    // The session has room for the indices alone.
    feeds.xts.subscriptionLimit = 2;
    carryShort(client);
  });
  try {
    mtm.move(150);
    await pass(3000);
    expect([...errorsOf(desk), ...mtm.errors]).toEqual([]);

    const answers = sandbox.faults.set('xtsmarket', { ...fault, on: '/instruments/quotes' });
    // The last answer may be on its way.
    await pass(500);
    const hasSaid = watchNotices().listen();
    const last = trueMtm(desk.clients[0]!);
    mtm.move(100);
    const isTold = () => hasSaid(`no price of ${SYMBOL}`);
    await pass(12_000);
    expect(isTold()).toBe(false);
    await pass(10_000, isTold);
    expect(isTold()).toBe(true);
    expect(Math.abs(desk.cache()!.getQueryData(mtmKey(1))!.data - last)).toBeLessThan(NEAR);
    answers();
    await pass(8000);
    expect(errorsOf(desk)).toEqual([]);
  } finally {
    await end();
  }
});

test('a page that opens right after an addition soon counts it, though the broker is late', async () => {
  const { desk, end } = await beginDay(1, [BrokersAlias.Zerodha], carryShort);
  try {
    const [client] = desk.clients as [TradingAccount];
    delayPositions(client, 1000);
    client.place({ ...lots(1, client), side: 'SELL', limitPrice: 0, triggerPrice: 0, tag: '' });
    await desk.reload();
    await pass(500, () => errorsOf(desk).length === 0);
    expect(errorsOf(desk)).toEqual([]);
  } finally {
    await end();
  }
});

test('the ATM strike is known in a market that stands still, though its prices came late', async () => {
  const { end } = await beginDay(1, [BrokersAlias.XTS], (_, { faults }) => {
    faults.set('xtsmarket', { kind: 'late', delay: 700, on: '/instruments/quotes' });
  });
  await end();
});
