// @vitest-environment jsdom
// Brokers refuse the exit of a level for a while, and the trader goes on trading, each drawn from its seed. In the end
// every account holds what he has left it, and only what stays open against his will is named.
// SEEDS=1-100 or SEEDS=7,19 chooses the draws; DIARIES names a folder that gets what has happened.
import { expect, vi } from 'vitest';
import { diary } from './testing/common/diary';
import { prepareDays } from './testing/common/page';
import { pass } from './testing/common/pageLife';
import { chosenSeeds } from './testing/common/seeds';
import { CE, deeds, type Position } from './testing/refusals/deeds';
import {
  holdingsDue,
  isAgainstHisWill,
  isHeldUp,
  mayStayNamed,
  mustBeNamed,
  positionsOf,
} from './testing/refusals/dues';
import { drawPlan, setupOf, titleOf } from './testing/refusals/plan';
import { passLevel, setLevel } from './testing/scenes/levels';
import { scene } from './testing/scenes/scene';

await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));

const LONGEST_PAUSE_MS = 16_000;

const mostInASecond = (times: number[]) =>
  Math.max(0, ...times.map((time) => times.filter((other) => other >= time && other < time + 900).length));

prepareDays();
for (const seed of chosenSeeds(
  '5,7,10,11,13-15,17,18,9003,9028,9057,9259,13009,30010,40049,40063,41015,41021,50025,66979,191161,300013',
)) {
  const plan = drawPlan(seed);
  const { level, part, name, at, troubles, rate, resting, reload } = plan;
  scene(titleOf(seed, plan), setupOf(plan), async (play) => {
    const { holdings, refuse, asked, names } = play;
    const isNamed = ({ account, option }: Position) => names(account, option);
    setLevel(play, { level, option: CE, part });
    await pass(1000);
    troubles.forEach((trouble, account) => {
      if (trouble) setTimeout(refuse(account, trouble.options, trouble.way), trouble.until);
    });
    if (resting) setTimeout(play.rest(resting.account), resting.until);
    passLevel(play, level);
    await pass(5000, () => asked.some(({ length }) => length > 0));
    await pass(at);

    // The copy of a fill may be on its way. Where brokers tell of the fill out of turn, the program closes that part
    // itself, later.
    if (plan.isDirectCopy)
      await pass(
        plan.opening.habit ? LONGEST_PAUSE_MS : 2500,
        () => !positionsOf(play, plan).some((each) => isHeldUp(each, plan)),
      );
    const positions = positionsOf(play, plan);
    expect(positions.filter((each) => isHeldUp(each, plan))).toEqual([]);
    const silent = positions.filter((each) => mustBeNamed(each, plan) && !isNamed(each));
    diary.note(`he ${name} ${JSON.stringify(holdings())}`);
    await deeds[name]!.do(play, plan);
    if (reload) {
      await pass(reload.after);
      await play.reload(reload);
    }
    await pass(Math.max(0, ...[...troubles, resting].map((trouble) => trouble?.until ?? 0)) - at);
    // A resting exit fills where the market is, or below, where the put does not reach the stop loss of the settings.
    // After a target, the price is still within the limit of the exit.
    if (resting) await pass(1000);
    if (resting && level !== 'target') play.moveTo(24_490);
    const due = holdingsDue(positions, plan);
    await pass(3 * LONGEST_PAUSE_MS, () => JSON.stringify(holdings()) === JSON.stringify(due));
    await pass(5000);
    silent.push(...positions.filter((each) => isAgainstHisWill(each, plan) && !isNamed(each)));
    expect({ holds: holdings(), silent }).toEqual({ holds: due, silent: [] });
    // A notice says that a primary that takes no orders has no stop loss any more.
    const asHeWants = positions.filter((each) => !each.isIdle && !isAgainstHisWill(each, plan));
    // Where a broker no longer lists a flat position, a new page believes him after a minute.
    if (plan.opening.habit) await pass(70_000, () => !asHeWants.some(isNamed));
    if (!mayStayNamed(plan)) expect(asHeWants.filter(isNamed), 'said to be open for nothing').toEqual([]);
    if (rate > 0) expect(mostInASecond(asked[0]!), 'orders in a second').toBeLessThanOrEqual(rate);
  });
}
