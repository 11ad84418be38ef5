import { appendFileSync } from 'node:fs';
import type { Page } from 'puppeteer-core';
import { expect, it, onTestFinished } from 'vitest';
import { demoUsers } from '../sandbox';
import { accountLabel, type BrokerAccount, pause } from '../src/model';
import { diary } from '../src/rules/testing/days/diary';
import { diceFor } from '../src/rules/testing/days/dice';
import { chosenSeeds } from '../src/rules/testing/days/seeds';
import { endings, faults, loadInAnyOrder, reload, turns } from './breakHands';
import { enter, shownPositions } from './dayHands';
import { openDesktop, until } from './harness';
import { click } from './mouse';
import { signIn } from './signIn';

const CALL = 'NIFTY 11AUG2026 CE 24500';
const PUT = 'NIFTY 11AUG2026 PE 24500';
const UNITS = 130;
/** How long a passed level may take, and how long its trader may not know why it does not act. */
const PATIENCE_MS = 10_000;

const MTM_FIELD = '.MuiCard-root input[aria-label="SL"][placeholder="Enter SL"]';
/** Where the trader sets it, how far from the present value, and where the index is once it has been passed. */
const levels = {
  'stop loss': { field: '.ag-row.CE [aria-label="SL"]', away: 20, passedAt: 24_620, closes: [CALL] },
  target: { field: '.ag-row.CE [aria-label="Target"]', away: -20, passedAt: 24_380, closes: [CALL] },
  'MTM stop loss': { field: MTM_FIELD, away: -1500, passedAt: 24_700, closes: [CALL, PUT] },
};

/** Each turn has its time; all else is drawn. */
const drawScene = (seed: number) => {
  const { pick, chance, between } = diceFor('breaks', seed);
  const names = Object.keys(turns);
  return {
    level: pick(Object.keys(levels) as (keyof typeof levels)[]),
    fault: pick(Object.keys(faults)),
    turn: names[seed % names.length]!,
    family: [between(1, 2), pick([3, 4, 5, 7, 8, 9])],
    hit: between(0, 2),
    lasts: between(6, 20) * 1000,
    passesAfter: between(0, 60) * 100,
    turnsAfter: between(0, 90) * 100,
    isSlowToLoad: chance(0.6),
    /** He presses "Refresh" once more, so long after the page has begun to load. */
    refreshesAfter: chance(0.4) ? between(0, 30) * 100 : undefined,
  };
};

/** What the trader can read at this moment; nothing while there is no page. */
const screenOf = (page: Page): Promise<string> =>
  Promise.race([
    page.$$eval('.notistack-MuiContent, [role=alertdialog], [role=alert]', (all) =>
      all.map(({ textContent }) => textContent).join(' | '),
    ),
    pause(2000).then(() => ''),
  ]).catch(() => '');

const tellsOf = (account: BrokerAccount, text: string): boolean =>
  text.includes(accountLabel(account)) || /stop loss\w*[^.]* (do not|cannot)/i.test(text);

/** Whether the book holds all that the other one does. */
const isMatch = (book: Record<string, number>, other: Record<string, number>): boolean =>
  Object.entries(other).every(([option, units]) => book[option] === units);

it.each(chosenSeeds('268,330,358'))('a level acts whatever happens to the page, seed %i', async (seed) => {
  const drawn = drawScene(seed);
  diary.begin(`\nseed ${seed} ${JSON.stringify(drawn)}`);
  const desktop = await openDesktop();
  diary.dawn();
  const { mainPage: page, sandbox } = desktop;
  const { market, exchange, accountService } = sandbox;
  let [spot, tremor] = [24_500, 0.05];
  const beat = setInterval(() => {
    tremor = -tremor;
    market.step({ NIFTY: spot + tremor });
  }, 400);
  onTestFinished(async () => {
    if (process.env.DIARIES) appendFileSync(`${process.env.DIARIES}/breaks.txt`, diary.text());
    clearInterval(beat);
    await desktop.stop();
  });

  const user = accountService.store.byEmail(demoUsers[1]!.email)!;
  const accounts = [0, ...drawn.family].map((place) => user.accounts[place]!);
  accountService.store.save({ id: user.id, accounts, settings: { ...user.settings, retryOrder: 0 } });
  const clients = accounts.map(({ client_code }) => exchange.account(client_code!));
  for (const client of clients)
    client.on('order', ({ side, quantity, contract }, change) =>
      diary.note(`${client.clientCode} ${change} ${side} ${quantity} ${contract.symbol}`),
    );
  const held = () => clients.map((client) => client.holdings());
  const booksWith = (options: string[]) =>
    accounts.map(({ multiplier }) =>
      Object.fromEntries(options.map((option) => [option, -UNITS * multiplier!])),
    );
  const isTrading = async () => {
    await page.waitForSelector('tr[aria-current]');
    await until(() => clients.every(sandbox.orderStreams.isHeard));
  };

  // The trader sells a straddle and sets a level.
  await page.setViewport({ width: 1920, height: 1080 });
  await signIn(desktop, 1);
  await isTrading();
  await enter(page, '::-p-xpath(//label[.="Quantity"]/..//input)', String(UNITS));
  await click(page, '[aria-label="Sell 24500 straddle"]');
  await expect.poll(held).toEqual(booksWith([CALL, PUT]));
  await expect.poll(() => shownPositions(page)).toHaveLength(2);
  const { field, away, passedAt, closes } = levels[drawn.level];
  const from = drawn.level === 'MTM stop loss' ? 0 : market.price(market.contract(CALL)!);
  await enter(page, field, String(Math.round(from + away)));
  // It is saved at the account service.
  await pause(1000);

  // The market passes it while the broker or the page is at fault.
  const scene = { ...desktop, hit: clients[drawn.hit]!, lasts: drawn.lasts };
  if (drawn.isSlowToLoad) await loadInAnyOrder(page, diceFor('breaks', seed + 500_000));
  let [hasPassed, isThere, isSound, isEnded] = [false, true, false, false];
  let toStay = booksWith([CALL, PUT].filter((option) => !closes.includes(option)));
  const pass = async () => {
    await pause(drawn.passesAfter);
    spot = passedAt;
    hasPassed = true;
    diary.note('the market passes the level');
  };
  const turn = async () => {
    await pause(drawn.turnsAfter);
    diary.note(drawn.turn);
    const hasActed = clients.some(({ orders }) => orders.length > 2);
    isThere = drawn.turn === 'a hidden window';
    await turns[drawn.turn]!(scene);
    if (drawn.refreshesAfter !== undefined) {
      await pause(drawn.refreshesAfter);
      diary.note('he refreshes once more');
      isThere = false;
      await reload(scene);
    }
    await page.waitForSelector('tr[aria-current]');
    isThere = true;
    diary.note('the page is back');
    if (!(drawn.turn in endings) || hasActed) return;
    await pause(2000);
    // Only a limit on the MTM stands in the settings, and outlives a sign-out.
    isEnded = !Number(await page.$eval(field, (input) => (input as HTMLInputElement).value).catch(() => ''));
    if (isEnded) toStay = held();
    diary.note(isEnded ? 'the level has ended' : 'the level still stands');
  };
  const sound = Promise.all([pass(), turn(), faults[drawn.fault]!(scene)])
    .then(isTrading)
    .then(() => {
      isSound = true;
      diary.note('all is sound');
    });

  const stillOpen = () =>
    accounts.filter((_, place) => closes.some((option) => clients[place]!.holdings()[option]));
  const broken = new Set<string>();
  let [screen, said] = ['', ''];
  let silentSince: number | undefined;
  let soundSince: number | undefined;
  const isOver = () => {
    if (!soundSince) return false;
    const isWaiting = !isEnded && stillOpen().length > 0;
    return performance.now() - soundSince > (isWaiting ? 30_000 : 5000);
  };
  while (!isOver()) {
    const before = screen;
    screen = await screenOf(page);
    if (screen !== before) diary.note(`screen: ${screen}`);
    if (isThere) said += screen;
    const books = held();
    if (books.some((book) => Object.values(book).some((units) => units > 0))) broken.add('turned round');
    if (!books.every((book, place) => isMatch(book, toStay[place]!))) broken.add('closed what was to stay');
    const [open] = stillOpen();
    const isSilent = hasPassed && isThere && !isEnded && open && !tellsOf(open, screen);
    silentSince = isSilent ? (silentSince ?? performance.now()) : undefined;
    if (silentSince && performance.now() - silentSince > PATIENCE_MS) broken.add('dead in silence');
    if (isSound) soundSince ??= performance.now();
    await pause(250);
  }
  await sound;
  // An exit of the primary that the trader has ended is named, and left to him.
  const isLeftToHim = (account: BrokerAccount) =>
    isEnded || (drawn.turn in endings && tellsOf(account, said));
  if (!stillOpen().every(isLeftToHim)) broken.add('open for good');
  for (const law of broken) diary.note(`BROKEN ${law}`);
  expect([...broken]).toEqual([]);
});
