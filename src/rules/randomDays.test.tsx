// @vitest-environment jsdom
// Short trading days, each drawn from its seed, and judged by the brokers' books alone.
// SEEDS=1-100 or SEEDS=7,19 chooses the days; DIARIES names a folder that gets the diary of each.
import { writeFileSync } from 'node:fs';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type Sandbox, startSandbox } from '../../sandbox';
import { loadAccount } from '../app/frame/startupLoad';
import { atmValuesKey } from '../marketdata';
import { brokerAccountsKey, now, positionsStoryKey, type UserSettings, userSettingsKey } from '../model';
import { clearAllLocalStorageData, createQueryCache, getInstrumentData } from '../model/page';
import { openPlainDesktop } from '../orderupdates/testing/liveAccounts';
import { bookOf, paperBookOf } from './testing/days/books';
import { automatic, byHand, closeRow, type Desk, endings, isTurned, LOT } from './testing/days/deeds';
import { diary } from './testing/days/diary';
import { diceOf } from './testing/days/dice';
import { watchLaws } from './testing/days/laws';
import { cutLine } from './testing/days/lines';
import { AnyWorker, type DayPage, openPage } from './testing/days/page';
import { guardStorage, guardSurroundings, pass, stopClock } from './testing/days/pageLife';
import { type Day, drawDay, type Trouble } from './testing/days/plan';
import { setWeather } from './testing/days/weather';
import { signInFamily } from './testing/familyPage';

await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));
vi.mock('notistack', async (original) => ({
  ...(await original<object>()),
  enqueueSnackbar: vi.fn(),
  closeSnackbar: vi.fn(),
}));

const openDesk = async (sandbox: Sandbox, { accounts, settings }: Day) => {
  const { accountService, exchange, orderStreams } = sandbox;
  const clients = accounts.map(({ brokerName }, place) =>
    exchange.open(brokerName!, { clientCode: place ? `FAMILY${place}` : 'PRIMARY' }),
  );
  const user = await signInFamily(sandbox, clients, (place) => accounts[place]!);
  accountService.store.save({ id: user.id, settings });
  // Loaded while the clock stands, so that the page's timers meet the day in the same way each time.
  await getInstrumentData();
  const cache = createQueryCache();
  cache.setQueryData(userSettingsKey, settings);
  cache.setQueryData(brokerAccountsKey, { data: structuredClone(user.accounts) });
  for (const client of clients)
    client.on('order', ({ side, quantity, contract }, change) => {
      const net = change === 'filled' ? ` = ${client.holdings()[contract.symbol] ?? 0}` : '';
      diary.note(`${client.clientCode} ${change} ${side} ${quantity} ${contract.symbol}${net}`);
    });

  let page = openPage(cache);
  const heard = settings.isPaperMode ? [] : clients;
  const isLive = ({ cache, hands }: DayPage) =>
    heard.every(
      (client, place) => orderStreams.isHeard(client) && cache.getQueryData(positionsStoryKey(place + 1)),
    ) &&
    Boolean(cache.getQueryData(positionsStoryKey(hands.store.primaryBroker.id))) &&
    Boolean(cache.getQueryData(atmValuesKey)?.NIFTY?.atmValue && hands.store.strikePriceMapper.size);
  const awaitPage = async () => {
    await pass(4000);
    await pass(60_000, () => isLive(page));
    expect(isLive(page), 'the page has its prices and its accounts').toBe(true);
  };
  return {
    clients,
    books: settings.isPaperMode
      ? [paperBookOf(user)]
      : clients.map((client, place) => bookOf(client, accounts[place]!)),
    page: () => page,
    awaitPage,
    saveSettings: (changes: UserSettings) => {
      const changed = { ...user.settings, ...changes };
      accountService.store.save({ id: user.id, settings: changed });
      page.cache.setQueryData(userSettingsKey, changed);
    },
    reload: async () => {
      page.end();
      await pass(500);
      const next = createQueryCache();
      let outcome = '';
      void loadAccount(next).then((answer) => {
        outcome = answer;
      });
      await pass(60_000, () => outcome !== '');
      page = openPage(next);
      await awaitPage();
      return outcome;
    },
  };
};

/** A market that stands, but for a tremor, until it is moved. */
const openMarket = ({ market }: Sandbox, day: Day, seed: number) => {
  const { between, chance } = diceOf(seed);
  let [spot, tremor, volatility, gaps] = [24_500.3, 0.05, 0.12, 0];
  const tick = () => {
    tremor = -tremor;
    market.step({ NIFTY: spot + tremor, SENSEX: (spot + tremor) * (80_000 / 24_500) });
  };
  const beat = setInterval(tick, 1000);
  const leap = () => {
    if (day.swings) return 60 * (++gaps % 2 ? 1 : -1);
    return between(35, 80) * (chance(0.5 - (spot - 24_500) / 400) ? 1 : -1);
  };
  return {
    spot: () => spot,
    move: (isGap: boolean) => {
      spot += isGap ? leap() : between(-8, 8);
      volatility += between(-10, 10) / (isGap ? 2000 : 8000);
      if (day.automatic.includes('pair')) market.setVolatility({ SENSEX: volatility });
      diary.note(`market ${spot}`);
      tick();
    },
    close: () => clearInterval(beat),
  };
};

const liveDay = async (seed: number, day: Day, sandbox: Sandbox) => {
  const desk = await openDesk(sandbox, day);
  const { clients, books } = desk;
  const market = openMarket(sandbox, day, seed + 1e7);
  const path = diceOf(seed + 2e7);
  let acts = 0;
  // Each act has dice of its own, so that a mend changes the rest of the day as little as possible.
  const act = async <Answer,>(name: string, deed: (desk: Desk) => Answer) => {
    const dice = diceOf(seed * 1000 + ++acts);
    const { cache, hands, run } = desk.page();
    const accountId = hands.store.primaryBroker.id;
    const positions = cache.getQueryData(positionsStoryKey(accountId))?.data ?? [];
    const isOpen = (row: (typeof positions)[number]) =>
      row.netQuantity !== 0 && row.instrument === 'NIFTY' && !isTurned(row.tradingSymbol, row.netQuantity);
    const price = (symbol: string) => sandbox.market.price(sandbox.market.contract(symbol)!);
    const spot = market.spot();
    const answer = await run(() =>
      deed({
        ...dice,
        ...hands,
        ...{ cache, accountId, spot, atm: Math.round(spot / 50) * 50, positions, price },
        row: dice.pick(positions.filter(isOpen)),
        closeAtBroker,
        saveSettings: desk.saveSettings,
      }),
    );
    diary.note(`trader: ${name} ${JSON.stringify(answer) ?? ''}`);
    return answer;
  };
  const meet = async (trouble: Trouble) => {
    diary.note(`trouble: ${trouble}`);
    const answer =
      trouble === 'reload' ? await desk.reload() : cutLine[trouble](sandbox, clients, diceOf(seed + 3e7));
    diary.note(`trouble: ${trouble} ${answer ?? ''}`);
  };
  const trade = async (moves: number, troubles: Trouble[]) => {
    for (let count = 1; count <= moves; count++) {
      market.move(path.chance(day.swings ? 0.3 : 0.12));
      const name = path.pick(day.byHand);
      const wait = path.between(0, 500);
      await pass(wait);
      const trouble = troubles[count / 4 - 1];
      if (trouble) await meet(trouble);
      if (count % 3 === 0 && name) await act(name, byHand[name]!);
      await pass(500 - wait);
    }
  };

  let closeAtBroker: Desk['closeAtBroker'] = () => undefined;
  try {
    await desk.awaitPage();
    diary.dawn();
    const weather = setWeather(sandbox, clients, day, diceOf(seed + 4e7));
    const laws = watchLaws(books, weather.outside);
    // Without its lines the page cannot know what is done past it.
    if (!day.settings.isPaperMode && day.troubles.length === 0) closeAtBroker = weather.closeAtBroker;

    await act('sell a straddle', ({ chain, atm, between }) => {
      const quantity = LOT * between(1, 4);
      for (const type of ['CE', 'PE'] as const) chain.sell(atm, type, quantity);
      return quantity;
    });
    await pass(3500);
    for (const name of day.automatic) await act(name, automatic[name]!);
    await trade(18, day.troubles);
    await laws.comeToRest();

    const takers = books.slice(day.automatic.includes('disabled primary') ? 1 : 0);
    const closedAt = now();
    const closed = await act('close a row', closeRow);
    await laws.comeToRest();
    const isSoldAnew = books[0]!
      .orders()
      .some(({ symbol, side, placedAt }) => symbol === closed && placedAt > closedAt && side === 'SELL');
    if (closed && !isSoldAnew) laws.isFlatOrNamed(closedAt, takers, closed);
    await trade(12, day.troubles.toReversed());

    market.move(path.chance(0.5));
    await pass(path.between(0, 600));
    const exitAt = now();
    await act(day.ending, endings[day.ending]!);
    await laws.comeToRest();
    laws.isFlatOrNamed(exitAt, takers);
    expect(books[0]!.orders(), 'the day has traded').not.toEqual([]);
    return laws.end();
  } finally {
    market.close();
    desk.page().end();
  }
};

beforeAll(() => {
  stopClock();
  guardStorage();
  vi.stubGlobal('Worker', AnyWorker);
  vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
});
afterAll(() => vi.unstubAllGlobals());

const seeds = (process.env.SEEDS ?? '1-12').split(',').flatMap((range) => {
  const [first = 0, last = first] = range.split('-').map(Number);
  return Array.from({ length: last - first + 1 }, (_, place) => first + place);
});

test.each(seeds)(
  'day %i turns no position round, leaves none open in silence and comes to rest',
  async (seed) => {
    const day = drawDay(seed);
    const sandbox = await startSandbox({ seed });
    const closeDesktop = openPlainDesktop();
    guardSurroundings();
    diary.begin(JSON.stringify(day));
    try {
      expect(await liveDay(seed, day, sandbox), JSON.stringify(day)).toEqual([]);
    } finally {
      if (process.env.DIARIES) writeFileSync(`${process.env.DIARIES}/${seed}.txt`, diary.text());
      // What the page has begun must not run into the next day.
      await pass(5000);
      closeDesktop();
      await Promise.all([sandbox.stop(), pass(1000)]);
      clearAllLocalStorageData();
      vi.mocked(console.log).mockClear();
    }
  },
);
