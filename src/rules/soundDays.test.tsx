// @vitest-environment jsdom
// Short days on which nothing goes wrong, each drawn from its seed: every alarm is judged by the brokers' books.
// SEEDS=1-100 or SEEDS=7,19 chooses the days; DIARIES names a folder that gets the diary of each.
import { writeFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { startSandbox } from '../../sandbox';
import { now } from '../model';
import { clearAllLocalStorageData } from '../model/page';
import { openPlainDesktop } from '../orderupdates/testing/liveAccounts';
import { diary } from './testing/common/diary';
import { diceFor } from './testing/common/dice';
import { prepareDays } from './testing/common/page';
import { guardSurroundings, pass } from './testing/common/pageLife';
import { chosenSeeds } from './testing/common/seeds';
import { setWeather } from './testing/common/weather';
import { watchAlarms } from './testing/days/alarms';
import { openDesk } from './testing/days/desk';
import { openMarket } from './testing/days/market';
import { cooldownOf, drawSoundDay } from './testing/days/plan';
import { watchTerms } from './testing/days/terms';
import { seatTrader } from './testing/days/trader';

vi.setConfig({ testTimeout: 600_000 });
await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));

prepareDays();
const seeds = chosenSeeds('3,10,13,26,33,970,201151');

test.each(seeds)('no alarm of the sound day %i is false, and none outlives its cause', async (seed) => {
  const day = drawSoundDay(seed);
  const sandbox = await startSandbox({ seed });
  const closeDesktop = openPlainDesktop();
  guardSurroundings();
  diary.begin(JSON.stringify(day));
  const desk = await openDesk(sandbox, day);
  const market = openMarket(sandbox, day);
  const alarms = watchAlarms(desk, day);
  try {
    await desk.awaitPage();
    diary.dawn();
    setWeather(sandbox, desk.clients, day);
    const terms = watchTerms(day, desk, market);
    const nobody = {
      closeAtBroker: () => undefined,
      followStop: ({ symbol }: { symbol: string }) => terms.leave(symbol),
    };
    const act = seatTrader(desk, market, nobody, seed);
    const path = diceFor('path', seed);
    const sold = await act('sell a straddle', ({ sellStraddle }) => sellStraddle);
    await pass(3500);
    terms.judgeStraddle(24_500, sold);
    for (const name of day.automatic) await act(name, ({ automatic }) => automatic[name]!);
    for (let move = 1; move <= 24; move++) {
      market.move(path.chance(0.12));
      const name = path.pick(day.byHand);
      await pass(path.between(500, 1400));
      const since = now();
      const done = move % 3 === 0 && name && (await act(name, ({ byHand }) => byHand[name]!));
      if (name === 'sell' && done) terms.expectSale(...(done as [string, number]), since);
      if (move % 12 === 0) await pass(33_000);
    }
    await act('close a row', ({ closeRow }) => closeRow);
    await pass(15_000 + cooldownOf(day));
    const breaches = terms.end();
    await act(day.ending, ({ endings }) => endings[day.ending]!);
    await pass(45_000);
    expect([...breaches, ...alarms()], JSON.stringify(day)).toEqual([]);
  } finally {
    market.close();
    desk.close();
    if (process.env.DIARIES) writeFileSync(`${process.env.DIARIES}/${seed}.txt`, diary.text());
    await pass(5000);
    closeDesktop();
    await Promise.all([sandbox.stop(), pass(1000)]);
    clearAllLocalStorageData();
  }
});
