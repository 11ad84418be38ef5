// The built program, with its main process, workers and lazily loaded parts: a level is passed while a broker is at
// fault and the page reloads, crashes or is hidden, each drawn from its seed. The level acts, or the trader reads why.
// SEEDS=1-100 or SEEDS=7,19 chooses the draws; DIARIES names a folder that gets what has happened.
import { appendFileSync } from 'node:fs';
import { expect, it, onTestFinished } from 'vitest';
import { pause } from '../src/model';
import { diary } from '../src/rules/testing/common/diary';
import { diceFor } from '../src/rules/testing/common/dice';
import { chosenSeeds } from '../src/rules/testing/common/seeds';
import { type Family, openFamily } from './breakFamily';
import { endings, loadInAnyOrder, reload, turns } from './breakHands';
import { type Book, type Progress, watchLaws } from './breakLaws';
import { CALL, type Drawn, drawScene, levels, MTM_FIELD, PUT, UNITS } from './breakPlan';
import { enter, shownPositions } from './dayHands';
import { type Desktop, openDesktop, until } from './harness';
import { click } from './mouse';
import { signIn } from './signIn';

/** A market that stands still, except for a tremor, until a test moves it. */
const openMarket = ({ market }: Desktop['sandbox']) => {
  let [spot, tremor] = [24_500, 0.05];
  const beat = setInterval(() => {
    tremor = -tremor;
    market.step({ NIFTY: spot + tremor });
  }, 400);
  return {
    moveTo: (goal: number) => {
      spot = goal;
      diary.note(`market ${goal}`);
    },
    close: () => clearInterval(beat),
  };
};

/** The books of accounts that have sold each option this many times the trader's quantity. */
const booksOf = ({ accounts }: Family, sold: Book): Book[] =>
  accounts.map(({ multiplier }) =>
    Object.fromEntries(Object.entries(sold).map(([option, times]) => [option, -times * UNITS * multiplier!])),
  );

/** The trader sells a straddle and sets a level. */
const sellAndGuard = async (desktop: Desktop, family: Family, { level }: Drawn): Promise<void> => {
  const { mainPage: page, sandbox } = desktop;
  await page.setViewport({ width: 1920, height: 1080 });
  await signIn(desktop, 1);
  await family.isTrading();
  await enter(page, '::-p-xpath(//label[.="Quantity"]/..//input)', String(UNITS));
  await click(page, '[aria-label="Sell 24500 straddle"]');
  await expect.poll(family.held).toEqual(booksOf(family, { [CALL]: 1, [PUT]: 1 }));
  await expect.poll(() => shownPositions(page)).toHaveLength(2);
  // The program takes no level on an MTM that it does not know yet.
  await until(() =>
    page.$eval(MTM_FIELD, (input) => !input.closest('.MuiCard-root')!.textContent.includes('–')),
  );
  const { field, away } = levels[level];
  const from = level === 'MTM stop loss' ? 0 : sandbox.market.price(sandbox.market.contract(CALL)!);
  await enter(page, field, String(Math.round(from + away)));
  // Meanwhile the level is saved at the account service.
  await pause(1000);
};

/** The trader's turn, until he has a page with the option chain again. */
const takeTurn = async (
  desktop: Desktop,
  family: Family,
  drawn: Drawn,
  progress: Progress,
): Promise<void> => {
  const { mainPage: page } = desktop;
  const scene = { ...desktop, hit: family.hit, lasts: drawn.lasts };
  await pause(drawn.turnsAfter);
  diary.note(drawn.turn);
  progress.isThere = drawn.turn === 'a hidden window';
  await turns[drawn.turn]!(scene);
  if (drawn.refreshesAfter !== undefined) {
    await pause(drawn.refreshesAfter);
    diary.note('he refreshes once more');
    progress.isThere = false;
    await reload(scene);
  }
  await page.waitForSelector('tr[aria-current]');
  progress.isThere = true;
  diary.note('the page is back');
  if (!(drawn.turn in endings)) return;
  await pause(2000);
  // The level may have acted during the trader's turn, and its exit goes on.
  if (family.hasTraded(2)) return;
  // Only a limit on the MTM stands in the settings, and outlives a sign-out.
  const { field } = levels[drawn.level];
  const value = await page.$eval(field, (input) => (input as HTMLInputElement).value).catch(() => '');
  progress.isEnded = !Number(value);
  if (progress.isEnded) progress.due = family.held();
  diary.note(progress.isEnded ? 'the level has ended' : 'the level still stands');
};

it.each(chosenSeeds('268,330,358'))('a level acts whatever happens to the page, seed %i', async (seed) => {
  const drawn = drawScene(seed);
  diary.begin(`\nseed ${seed} ${JSON.stringify(drawn)}`);
  const desktop = await openDesktop();
  diary.dawn();
  const market = openMarket(desktop.sandbox);
  onTestFinished(async () => {
    if (process.env.DIARIES) appendFileSync(`${process.env.DIARIES}/breaks.txt`, diary.text());
    market.close();
    await desktop.stop();
  });
  const family = openFamily(desktop, drawn);
  await sellAndGuard(desktop, family, drawn);

  const { passedAt, closes } = levels[drawn.level];
  const left = (option: string) => (closes.includes(option) ? 1 - drawn.share : 1);
  const due = booksOf(family, { [CALL]: left(CALL), [PUT]: left(PUT) });
  const progress: Progress = { due, hasPassed: false, isThere: true, isEnded: false, isSound: false };
  if (drawn.isSlowToLoad) await loadInAnyOrder(desktop.mainPage, diceFor('breaks', seed + 500_000));
  const pass = async () => {
    await pause(drawn.passesAfter);
    market.moveTo(passedAt);
    progress.hasPassed = true;
  };
  const fault = family.faults[drawn.fault]!({ ...desktop, hit: family.hit, lasts: drawn.lasts });
  const sound = Promise.all([pass(), takeTurn(desktop, family, drawn, progress), fault])
    .then(family.isTrading)
    .finally(() => {
      progress.isSound = true;
      diary.note('all is sound');
    });
  // What has failed there fails the test once the accounts have been judged.
  sound.catch((failure) => diary.note(`${failure}`));
  const broken = await watchLaws(desktop.mainPage, family, progress, drawn.turn in endings);
  await sound;
  expect(broken).toEqual([]);
});
