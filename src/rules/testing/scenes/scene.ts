import { appendFileSync } from 'node:fs';
import { expect, it, vi } from 'vitest';
import { type Fault, startSandbox } from '../../../../sandbox';
import { isTradingTime } from '../../../../sandbox/market/market';
import { now, storedAccessToken, type UserSettings } from '../../../model';
import { clearAllLocalStorageData, getUserData, setLocalStorageData } from '../../../model/page';
import { openPlainDesktop } from '../../../orderupdates/testing/liveAccounts';
import { diary } from '../common/diary';
import { diceFor } from '../common/dice';
import { guardSurroundings, OPENING_MS, pass } from '../common/pageLife';
import { type Conditions, serviceOf, setWeather } from '../common/weather';
import { signInFamily } from '../familyPage';
import type { Address } from '../lives/addresses';
import { type Screens, watchNotices } from '../lives/board';
import { keepLives } from '../lives/lives';
import { type Holders, openBrokers, symbolOf } from './brokers';
import { drawHabit, drawLaterHabit, type Habit, takeUp } from './habits';
import { openPaperBook } from './paper';

export interface Setup extends Holders {
  settings?: UserSettings;
  /** How fast the brokers answer and fill. */
  weather?: Conditions['weather'];
  /** By account: how far its broker's positions are behind its trades, in milliseconds. */
  lags?: number[];
  /** What more goes wrong with the requests to every broker. */
  faults?: Fault[];
  /** The screen that the pages load last. */
  lateScreen?: keyof Screens;
  /** A habit that all brokers have. */
  habit?: Habit;
  /** The address at which the pages start; the program leads on to the dashboard. */
  address?: Address;
  /** The first account holds its positions, and trades, on paper. */
  isPaper?: boolean;
  /** When the scene begins; without this, on the Monday before an expiry. */
  time?: string;
}

/** What is drawn for the pages of a scene, and for its brokers. */
export const drawOpening = (seed: number) => {
  const { pick } = diceFor('screens', seed);
  return {
    lateScreen: pick(['Dashboard', 'FamilyActions'] as const),
    address: pick(['/', '/dashboard', '/login'] as const),
    habit: drawLaterHabit(seed) ?? drawHabit(seed),
  };
};

/** A market that stands still, except for a tremor, until a test moves it. */
const openMarket = (step: (spot: number) => void) => {
  let [spot, tremor] = [24_500.3, 0.05];
  const tick = () => {
    tremor = -tremor;
    step(spot + tremor);
  };
  // Prices that moved after the close would mean a special session.
  const beat = setInterval(() => isTradingTime() && tick(), 1000);
  return {
    spot: () => spot,
    moveTo: (goal: number) => {
      spot = goal;
      diary.note(`market ${goal}`);
      tick();
    },
    close: () => clearInterval(beat),
  };
};

/** The whole program, a trader at its page, and accounts whose books a test reads. */
const openScene = async (setup: Setup) => {
  diary.begin(`${expect.getState().currentTestName}`);
  const sandbox = await startSandbox({ time: setup.time });
  diary.dawn();
  const closeDesktop = openPlainDesktop();
  guardSurroundings();
  const { isPaper = false, holds } = setup;
  const brokers = openBrokers(sandbox, isPaper ? { ...setup, holds: [{}] } : setup);
  const { clients, asked } = brokers;
  const fieldsOf = (place: number) => ({
    role: place ? ('secondary' as const) : ('primary' as const),
    ...setup.accounts[place],
  });
  const user = await signInFamily(sandbox, clients, fieldsOf);
  const signedIn = getUserData().access_token;
  const usual = { isNetWise: 1, isPaperMode: +isPaper, open_order_type: 'Market', limit_price: 10 } as const;
  const settings = { ...usual, ...setup.settings };
  const labelOf = (account: number) => (settings.isPaperMode ? 'PaperTrade' : clients[account]!.clientCode);
  sandbox.accountService.store.save({ id: user.id, settings });
  const { spot, moveTo, close: closeMarket } = openMarket((spot) => sandbox.market.step({ NIFTY: spot }));
  const notices = watchNotices();

  const load = async () => {
    const program = await import('./program');
    return { ...program, open: () => program.open(setup.address) };
  };
  const lives = keepLives(load, setup.lateScreen);
  const place = location;
  vi.stubGlobal('location', { ...place, reload: lives.reload, toString: () => place.href });
  const openPage = async () => {
    await lives.open();
    await pass(OPENING_MS, lives.isLive);
    expect(lives.isLive() || lives.screen(), 'the page has its positions').toBe(true);
    diary.note('the page is there');
  };
  const leave = (isCrash = false) => {
    diary.note(`the page ${isCrash ? 'crashes' : 'goes'}`);
    lives.end({ isCrash });
  };
  const close = async () => {
    if (process.env.DIARIES) appendFileSync(`${process.env.DIARIES}/scenes.txt`, diary.text());
    closeMarket();
    lives.close();
    vi.stubGlobal('location', place);
    // What the page has begun must not run into the next scene.
    await pass(5000);
    closeDesktop();
    await Promise.all([sandbox.stop(), pass(1000)]);
    clearAllLocalStorageData();
    sessionStorage.clear();
  };
  try {
    await openPage();
    if (isPaper) {
      // The page gets its prices a moment after its positions.
      await pass(1000);
      for (const [option, units] of Object.entries(holds[0]!))
        lives.act((page) => page.sell(symbolOf(option), -units));
    }
    await pass(3000);
    const { weather = 'fair', lags = clients.map(() => 0), faults = [] } = setup;
    setWeather(sandbox, clients, { seed: 1, weather, lags, fillsInParts: false, unlucky: 0 });
    for (const account of clients.keys()) for (const fault of faults) brokers.fail(account, fault);
    if (setup.habit) takeUp(setup.habit, sandbox, clients);
    diary.dawn();
  } catch (failure) {
    await close();
    throw failure;
  }

  return {
    ...brokers,
    ...(isPaper && openPaperBook(sandbox, user.id)),
    ...notices,
    market: sandbox.market,
    feeds: sandbox.feeds,
    /** Has XTS answer `delay` milliseconds late when it is asked for prices, until the returned function is called. */
    slowPrices: (delay: number) =>
      sandbox.faults.set('xtsmarket', { kind: 'slow', delay, on: '/instruments' }),
    /** Drops the line of an account's orders, which the page opens again. */
    loseLine: (account: number) => sandbox.orderStreams.drop(clients[account]!),
    /** Drops the line of an account's orders, and lets no new one open until the returned function is called. */
    loseLineFor: (account: number) => {
      const end = brokers.fail(account, { kind: 'dropRequest', on: /socket/ });
      sandbox.orderStreams.drop(clients[account]!);
      return end;
    },
    /** Delays the account's order events by `delay` milliseconds, until the returned function is called. */
    tellLate: (account: number, delay: number) => {
      const fault = { kind: 'late', on: 'order', delay } as const;
      return sandbox.faults.set(`${serviceOf(clients[account]!)}orders`, fault, { isFirst: true });
    },
    lives,
    act: lives.act,
    spot,
    moveTo,
    saveSettings: (changes: UserSettings) =>
      sandbox.accountService.store.save({ id: user.id, settings: { ...settings, ...changes } }),
    /** Lets the orders on paper meet a fault, until the returned function is called. */
    failPaperOrders: (fault: Fault) =>
      sandbox.faults.set('pavona', { on: 'orders/create', ...fault }, { isFirst: true }),
    price: (option: string) => sandbox.market.price(sandbox.market.contract(symbolOf(option))!),
    /** Whether a standing notice names the account's option, except one that says it differs from the primary's. */
    names: (account: number, option: string) =>
      notices
        .standing()
        .filter((text) => !text.includes('mismatch'))
        .flatMap((text) => text.split('\n'))
        .some((line) => line.includes(labelOf(account)) && line.includes(option)),
    reload: async ({ isCrash = false, gap = 1000 } = {}) => {
      // The page has not yet written down what it has just sent.
      if (isCrash) await pass(3000, () => now() - Math.max(0, ...asked.flat()) > 200);
      leave(isCrash);
      await pass(gap);
      await openPage();
    },
    /** Lets the machine sleep while the page stays open. */
    sleepUntil: (time: string) => sandbox.clock.jump(time),
    nextMorning: async (time = '2026-08-11T09:20', overNight = () => {}) => {
      leave();
      // What the brokers still had to tell would reach nobody in the morning.
      if (setup.habit) await pass(3000);
      overNight();
      sandbox.clock.jump(time);
      await openPage();
    },
    signInAnew: async () => {
      lives.act((page) => page.signOut());
      leave();
      await pass(1000);
      setLocalStorageData(storedAccessToken, signedIn);
      await openPage();
    },
    close,
  };
};
export type Scene = Awaited<ReturnType<typeof openScene>>;

export const scene = (name: string, setup: Setup, play: (scene: Scene) => Promise<unknown>) =>
  it(name, { timeout: 600_000 }, async () => {
    const opened = await openScene(setup);
    try {
      await play(opened);
    } finally {
      await opened.close();
    }
  });

/** The accounts where a waiting order would open the option anew, though no standing notice tells of it. */
export const unnamedOrders = ({ clients, holdings, waiting, names }: Scene, option: string) =>
  clients.flatMap(({ clientCode }, account) =>
    holdings()[account]![option] === undefined && waiting(account, option) && !names(account, option)
      ? clientCode
      : [],
  );

/**
 * The returned function says whether an account that has sold the option was ever turned round for longer than a
 * moment: two orders may overtake each other.
 */
export const watchTurns = ({ holdings }: Scene, option: string) => {
  let looks = 0;
  const looking = setInterval(() => {
    const isTurned = holdings().some((held) => (held[option] ?? 0) > 0);
    if (looks < 3) looks = isTurned ? looks + 1 : 0;
  }, 500);
  return () => {
    clearInterval(looking);
    return looks === 3;
  };
};
