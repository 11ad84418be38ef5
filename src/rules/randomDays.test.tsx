// @vitest-environment jsdom
// Short trading days, each drawn from its seed, and judged by the brokers' books alone.
// SEEDS=1-100 or SEEDS=7,19 chooses the days; DIARIES names a folder that gets the diary of each.
import { writeFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { type Sandbox, startSandbox } from '../../sandbox';
import { now } from '../model';
import { clearAllLocalStorageData } from '../model/page';
import { openPlainDesktop } from '../orderupdates/testing/liveAccounts';
import { diary } from './testing/common/diary';
import { type Dice, diceFor } from './testing/common/dice';
import { opens } from './testing/common/options';
import { prepareDays } from './testing/common/page';
import { guardSurroundings, pass } from './testing/common/pageLife';
import { chosenSeeds } from './testing/common/seeds';
import { setWeather } from './testing/common/weather';
import { nextStopLoss } from './testing/days/deeds';
import { type DayDesk, openDesk } from './testing/days/desk';
import { watchLaws } from './testing/days/laws';
import { cutLine } from './testing/days/lines';
import { type DayMarket, openMarket } from './testing/days/market';
import { cooldownOf, type Day, drawDay, type Trouble } from './testing/days/plan';
import { sleepThrough, takeBack } from './testing/days/sleep';
import { seatTrader } from './testing/days/trader';

// A whole day takes its time.
vi.setConfig({ testTimeout: 600_000 });
await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));

interface Stage {
  day: Day;
  sandbox: Sandbox;
  desk: DayDesk;
  market: DayMarket;
}
interface Play extends Stage {
  laws: ReturnType<typeof watchLaws>;
  act: ReturnType<typeof seatTrader>;
  path: Dice;
  sleep(): Promise<void>;
}

const meet = async (trouble: Trouble, { day, sandbox, desk, sleep }: Play) => {
  diary.note(`trouble: ${trouble}`);
  if (trouble === 'reload') await desk.reload();
  else if (trouble === 'sleep') await sleep();
  else cutLine[trouble](sandbox, desk.clients, diceFor('cuts', day.seed));
  diary.note(`trouble: ${trouble} came`);
};

/** Lets the market move this many times, while the trader trades. */
const trade = async (play: Play, moves: number, troubles: Trouble[]) => {
  const { day, market, act, path } = play;
  for (let count = 1; count <= moves; count++) {
    market.move(path.chance(day.swings ? 0.3 : 0.12));
    const name = path.pick(day.byHand);
    const wait = path.between(0, 500);
    await pass(wait);
    const trouble = troubles[count / 4 - 1];
    if (trouble) await meet(trouble, play);
    if (count % 3 === 0 && name) await act(name, ({ byHand }) => byHand[name]!);
    await pass(500 - wait);
  }
};

/** The books of the accounts that take an exit. */
const takersOf = ({ day, desk: { books } }: Stage) =>
  day.automatic.includes('disabled primary') && !day.settings.isPaperMode ? books.slice(1) : books;

/** Returns the option that should be flat then. */
const closeRow = async (play: Play) => {
  const { day, market, act, path } = play;
  const next = nextStopLoss(day.settings);
  if (!day.byHand.includes('level for a part') || !next || day.settings.sl_broker) {
    const closed = await act('close a row', ({ closeRow }) => closeRow);
    market.move(false);
    return closed;
  }
  const since = now();
  const closed = await act('close a half', ({ closeHalf }) => closeHalf);
  market.move(false);
  const leader = takersOf(play)[0]!;
  const hasBegun = () =>
    leader
      .orders()
      .some((order) => order.symbol === leader.copyOf(closed!) && order.placedAt > since && !opens(order));
  // On a silent price line the first stop loss acts late, and the next one would then stand out of reach.
  if (closed) await pass(20_000, hasBegun);
  // The first exit may be on its way, or rest at its limit.
  await pass(path.between(100, 2000));
  if (closed) market.raise(closed, next + 8);
  return closed;
};

const closeOption = async (play: Play) => {
  const { laws } = play;
  const since = now();
  const closed = await closeRow(play);
  const takers = takersOf(play);
  await laws.comeToRest();
  if (!closed) return;
  // Beside a primary that takes no orders the rules trade at the others alone.
  const leader = takers[0]!;
  // The other accounts may have sold what the leader's broker has refused.
  const isOpenedAnew = [...leader.orders(), ...leader.refused()].some(
    (order) => order.symbol === leader.copyOf(closed) && order.placedAt > since && opens(order),
  );
  if (!isOpenedAnew) laws.isFlatOrNamed(since, takers, closed);
};

const closeBook = async (play: Play) => {
  const { day, market, laws, act, path } = play;
  market.move(path.chance(0.5));
  await pass(path.between(0, 600));
  await pass(cooldownOf(day));
  const since = now();
  await act(day.ending, ({ endings }) => endings[day.ending]!);
  await laws.comeToRest();
  laws.isFlatOrNamed(since, takersOf(play));
};

/** Returns the laws that were broken. */
const liveDay = async (stage: Stage) => {
  const { day, sandbox, desk, market } = stage;
  const { seed, settings, troubles } = day;
  await desk.awaitPage();
  diary.dawn();
  const { outside, closeAtBroker } = setWeather(sandbox, desk.clients, day);
  // Without its lines the page cannot know what is done past it.
  const canClose = !settings.isPaperMode && troubles.length === 0;
  // Nobody follows a primary that takes no orders.
  const isFair =
    day.weather !== 'refusals' && troubles.length === 0 && !day.automatic.includes('disabled primary');
  const [primary] = day.accounts;
  const areFillsCopied = primary?.isDirectCopy === 1 && /^(xts|Kambala)$/.test(`${primary.brokerName}`);
  const laws = watchLaws(desk.books, outside, { isFair, areFillsCopied, price: market.price });
  const { followStop } = laws;
  const deeds = { closeAtBroker: canClose ? closeAtBroker : () => undefined, followStop };
  const act = seatTrader(desk, market, deeds, seed);
  const surroundings = { sandbox, clients: desk.clients, market, outside, closeAtBroker };
  const nights = diceFor('sleep', seed);
  const sleep = () => sleepThrough(surroundings, nights);
  const play: Play = { ...stage, laws, act, path: diceFor('path', seed), sleep };

  await act('sell a straddle', ({ sellStraddle }) => sellStraddle);
  await pass(3500);
  for (const name of day.automatic) await act(name, ({ automatic }) => automatic[name]!);
  await trade(play, 18, troubles);
  await laws.comeToRest();
  await closeOption(play);
  await trade(play, 12, troubles.toReversed());
  await closeBook(play);
  // On a day of refusals the broker may have taken no order.
  if (day.weather !== 'refusals') expect(desk.books[0]!.orders(), 'the day has traded').not.toEqual([]);
  return laws.end();
};

const seeds = chosenSeeds(
  '22,460,638,648,3095,5002,5006,5019,8005,8018,67184,113048,90069,94013,130472,200070',
);

prepareDays();
test.each(seeds)(
  'day %i turns no position round, leaves none open in silence and comes to rest',
  async (seed) => {
    const day = drawDay(seed);
    const sandbox = await startSandbox({ seed });
    const closeDesktop = openPlainDesktop();
    guardSurroundings();
    diary.begin(JSON.stringify(day));
    const desk = await openDesk(sandbox, day);
    const market = openMarket(sandbox, day);
    try {
      expect(await liveDay({ day, sandbox, desk, market }), JSON.stringify(day)).toEqual([]);
    } finally {
      takeBack();
      market.close();
      desk.close();
      if (process.env.DIARIES) writeFileSync(`${process.env.DIARIES}/${seed}.txt`, diary.text());
      // What the page has begun must not run into the next day.
      await pass(5000);
      closeDesktop();
      await Promise.all([sandbox.stop(), pass(1000)]);
      clearAllLocalStorageData();
    }
  },
);
