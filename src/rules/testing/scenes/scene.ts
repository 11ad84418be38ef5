import { appendFileSync } from 'node:fs';
import { expect, it, vi } from 'vitest';
import { type Fault, startSandbox } from '../../../../sandbox';
import { now, storedAccessToken, type UserSettings } from '../../../model';
import { clearAllLocalStorageData, getUserData, setLocalStorageData } from '../../../model/page';
import { openPlainDesktop } from '../../../orderupdates/testing/liveAccounts';
import { diary } from '../days/diary';
import { guardSurroundings, pass } from '../days/pageLife';
import { type Conditions, setWeather } from '../days/weather';
import { signInFamily } from '../familyPage';
import { type Screens, watchNotices } from '../lives/board';
import { keepLives } from '../lives/lives';
import { type Holders, openBrokers, symbolOf } from './brokers';

export interface Setup extends Holders {
  settings?: UserSettings;
  /** How fast its brokers answer and fill. */
  weather?: Conditions['weather'];
  /** By account: how far its broker's positions are behind its trades, in milliseconds. */
  lags?: number[];
  /** What more goes wrong with the requests to every broker. */
  faults?: Fault[];
  /** What its pages load last. */
  lateScreen?: keyof Screens;
}

/** A market that stands, but for a tremor, until it is told where to go. */
const openMarket = (step: (spot: number) => void) => {
  let [spot, tremor] = [24_500.3, 0.05];
  const tick = () => {
    tremor = -tremor;
    step(spot + tremor);
  };
  const beat = setInterval(tick, 1000);
  return {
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
  const sandbox = await startSandbox();
  diary.dawn();
  const closeDesktop = openPlainDesktop();
  guardSurroundings();
  const brokers = openBrokers(sandbox, setup);
  const { clients, asked } = brokers;
  const fieldsOf = (place: number) => ({
    role: place ? ('secondary' as const) : ('primary' as const),
    ...setup.accounts[place],
  });
  const user = await signInFamily(sandbox, clients, fieldsOf);
  const signedIn = getUserData().access_token;
  const settings = { isNetWise: 1, open_order_type: 'Market', limit_price: 10, ...setup.settings } as const;
  sandbox.accountService.store.save({ id: user.id, settings });
  const { moveTo, close: closeMarket } = openMarket((spot) => sandbox.market.step({ NIFTY: spot }));
  const notices = watchNotices();

  const lives = keepLives(() => import('./program'), setup.lateScreen);
  const place = location;
  vi.stubGlobal('location', { ...place, reload: lives.reload, toString: () => place.href });
  const openPage = async () => {
    await lives.open();
    await pass(60_000, lives.isLive);
    expect(lives.isLive(), 'the page has its positions').toBe(true);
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
  };
  try {
    await openPage();
    await pass(3000);
    const { weather = 'fair', lags = clients.map(() => 0), faults = [] } = setup;
    setWeather(sandbox, clients, { seed: 1, weather, lags, fillsInParts: false, unlucky: 0 });
    for (const account of clients.keys()) for (const fault of faults) brokers.fail(account, fault);
    diary.dawn();
  } catch (failure) {
    await close();
    throw failure;
  }

  return {
    ...brokers,
    ...notices,
    market: sandbox.market,
    lives,
    act: lives.act,
    moveTo,
    saveSettings: (changes: UserSettings) =>
      sandbox.accountService.store.save({ id: user.id, settings: { ...settings, ...changes } }),
    /** What goes wrong with the orders on paper, until what this answers is called. */
    failPaperOrders: (fault: Fault) =>
      sandbox.faults.set('pavona', { on: 'orders/create', ...fault }, { isFirst: true }),
    price: (option: string) => sandbox.market.price(sandbox.market.contract(symbolOf(option))!),
    /** Whether a notice that stays tells of the account's option. */
    names: (account: number, option: string) =>
      notices
        .standing()
        .flatMap((text) => text.split('\n'))
        .some((line) => line.includes(clients[account]!.clientCode) && line.includes(option)),
    reload: async ({ isCrash = false, gap = 1000 } = {}) => {
      // What a page has just sent it has not written down yet.
      if (isCrash) await pass(3000, () => now() - Math.max(0, ...asked.flat()) > 200);
      leave(isCrash);
      await pass(gap);
      await openPage();
    },
    nextMorning: async () => {
      leave();
      sandbox.clock.jump('2026-08-11T09:20');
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
