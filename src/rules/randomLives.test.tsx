// @vitest-environment jsdom
// The life of the program around a day: one fault of the outside, drawn from its seed, while a stop stands.
// SEEDS=1-60 or SEEDS=7,19 chooses the lives; DIARIES names a folder that gets the diary of each.
import { appendFileSync, writeFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { startSandbox } from '../../sandbox';
import { storedAccessToken } from '../model';
import { clearAllLocalStorageData, getUserData, setLocalStorageData } from '../model/page';
import { openPlainDesktop } from '../orderupdates/testing/liveAccounts';
import { diary } from './testing/common/diary';
import { prepareDays } from './testing/common/page';
import { guardSurroundings, OPENING_MS, pass } from './testing/common/pageLife';
import { chosenSeeds } from './testing/common/seeds';
import { signInFamily } from './testing/familyPage';
import { watchNotices } from './testing/lives/board';
import { faults } from './testing/lives/faults';
import { settingsOf } from './testing/lives/guards';
import { watchStop } from './testing/lives/law';
import { keepLives } from './testing/lives/lives';
import { openPaperBook } from './testing/lives/paper';
import { drawLife } from './testing/lives/plan';
import { takeUp } from './testing/scenes/habits';

// A whole life takes its time.
vi.setConfig({ testTimeout: 600_000 });
await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));

const SPOT = 24_500;
const CALL = 'NIFTY 11AUG2026 CE 24500';

const seeds = chosenSeeds('3,7-10,16,28,31,55,115,131,134,30005,55818,61043,61348,90112,197095,198038');

prepareDays();
test.each(seeds)('life %i leaves no stop dead in silence', async (seed) => {
  const plan = drawLife(seed);
  diary.begin(JSON.stringify(plan));
  const sandbox = await startSandbox({ seed });
  diary.dawn();
  const closeDesktop = openPlainDesktop();
  guardSurroundings();
  const clients = [plan.kind, ...(plan.family ? [plan.family] : [])].map((kind, place) =>
    sandbox.exchange.open(kind, { clientCode: place ? 'FAMILY' : 'PRIMARY' }),
  );
  const [client, family] = clients as [(typeof clients)[0], (typeof clients)[0]?];
  for (const each of clients) {
    if (!plan.isPaper) each.carry(sandbox.market.contract(CALL)!, -65 * plan.lots, 100);
    each.on('order', ({ side, quantity }, change) =>
      diary.note(`${each.clientCode} ${change} ${side} ${quantity}`),
    );
  }
  const fieldsOf = (place: number) => (place ? { multiplier: 1 } : { role: 'primary' as const });
  const user = await signInFamily(sandbox, clients, fieldsOf);
  const signedIn = getUserData().access_token;
  const settings = {
    ...plan.own,
    isNetWise: 1,
    isPaperMode: Number(plan.isPaper),
    sl_broker: Number(plan.areStopsAtBroker),
    ...settingsOf[plan.guard],
  };
  sandbox.accountService.store.save({ id: user.id, settings });

  let spot = SPOT;
  let tremor = 0.5;
  const beat = setInterval(() => {
    tremor = -tremor;
    sandbox.market.step({ NIFTY: spot + tremor });
  }, 1000);
  const notices = watchNotices();

  /** The trader signs in and opens the sessions at his brokers anew, wherever he is told to, and trades as before. */
  const doAsTold = async () => {
    const { store } = sandbox.accountService;
    const { isPaperMode } = settings;
    store.save({ id: user.id, settings: { ...store.byEmail(user.email)!.settings, isPaperMode } });
    for (const [place, each] of clients.entries()) {
      const { token, ...account } = sandbox.brokerAccount(each, place + 1);
      const { sl, target } = store.byEmail(user.email)!.accounts[place]!;
      const fields = { ...account, ...fieldsOf(place), sl, target };
      sandbox.accountService.saveAccount(user, fields, { token_Data: token! });
    }
    setLocalStorageData(storedAccessToken, signedIn);
  };

  const lives = keepLives(() => import('./testing/lives/program'), plan.lateScreen, plan.start);
  const place = location;
  vi.stubGlobal('location', { ...place, reload: lives.reload, toString: () => place.href });
  const shown = { standing: () => [...notices.standing(), lives.dialog()], screen: lives.screen };
  const holders = plan.isPaper
    ? [openPaperBook(sandbox, user, { kind: plan.kind, symbol: CALL, units: 65 * plan.lots })]
    : plan.guard === 'own limit' || plan.own.disable_primary
      ? [family!]
      : clients;
  const law = watchStop(holders, CALL, shown, plan);
  try {
    await lives.open();
    await pass(OPENING_MS, lives.isLive);
    expect(lives.isLive(), 'the page has its prices and its positions').toBe(true);
    await pass(3000);
    if (plan.habit) takeUp(plan.habit, sandbox, clients);
    lives.arm(plan.guard, 6 + plan.passesAfter / 1000);
    await pass(6000);

    const atFault = plan.guard === 'own limit' ? family! : client;
    const ends: (() => unknown)[] = [];
    const begin = async (name: string, after = 0) => {
      diary.note(`fault: ${name}`);
      const scene = { sandbox, client: atFault, family, lives, lasts: plan.lasts - after };
      const end = lives.within(() => faults[name]!.begin(scene));
      if (end) ends.push(end);
      if (!faults[name]!.atReload) return;
      await lives.reload();
      law.wasReloaded();
    };
    await begin(plan.fault);
    const passLevel = () => {
      spot += { target: -120, 'half target': -50 }[plan.guard as string] ?? 120;
      if (plan.guard === 'ATM limit') sandbox.market.setVolatility({ NIFTY: 0.4 });
      diary.note(`the market passes the level`);
    };
    const isInHalves = plan.guard.startsWith('half');
    const events = [
      {
        after: plan.passesAfter,
        happen: () => {
          passLevel();
          // The next level takes the other half. It is measured from the price at which the first was seen to be hit.
          if (!isInHalves) law.begin();
        },
      },
      ...plan.later.map(({ fault, after }) => ({ after, happen: () => begin(fault, after) })),
    ].sort((one, other) => one.after - other.after);
    let after = 0;
    for (const event of events) {
      await pass(event.after - after);
      after = event.after;
      await event.happen();
    }
    await pass(plan.lasts - after);
    diary.note('the outside is sound again');
    for (const end of ends.reverse()) lives.within(end);
    await lives.awaitReload();
    const passNextLevel = async () => {
      await pass(60_000, law.isBegun);
      await pass(3000);
      passLevel();
    };
    if (isInHalves) {
      await passNextLevel();
      law.begin();
    }
    await pass(60_000, law.isClosed);
    if (!law.isClosed()) {
      law.wasHelped();
      await doAsTold();
      await lives.reload();
      if (isInHalves) await passNextLevel();
      if (plan.guard === 'schedule') {
        await pass(30_000, lives.isLive);
        lives.act((page) => page.exitAll());
      }
      await pass(60_000, () => {
        if (lives.dialog()) lives.retryExit();
        return law.isClosed();
      });
    }
    await pass(8000);
    expect(law.end(), JSON.stringify(plan)).toEqual([]);
  } finally {
    if (process.env.DIARIES) {
      writeFileSync(`${process.env.DIARIES}/${seed}.txt`, diary.text());
      appendFileSync(
        `${process.env.DIARIES}/all.txt`,
        `${seed}\t${plan.fault}\t${plan.kind}\t${plan.guard}\t${law.end().join('; ')}\n`,
      );
    }
    clearInterval(beat);
    vi.stubGlobal('location', place);
    lives.close();
    await pass(5000);
    closeDesktop();
    await Promise.all([sandbox.stop(), pass(1000)]);
    clearAllLocalStorageData();
  }
});
