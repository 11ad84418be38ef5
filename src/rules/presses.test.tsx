// @vitest-environment jsdom
// What each account holds after a press of the trader's, whichever account he looks at, drawn from its seed and judged by the
// brokers' books. SEEDS=1-100 or SEEDS=7,19 chooses them; DIARIES names a folder that gets the diary of all.
import { expect, vi } from 'vitest';
import { diary } from './testing/common/diary';
import { prepareDays } from './testing/common/page';
import { chosenSeeds } from './testing/common/seeds';
import { pressButtons } from './testing/presses/course';
import { drawFamily, heldAt } from './testing/presses/plan';
import { rollOntoHedges } from './testing/presses/rolls';
import { scene } from './testing/scenes/scene';

await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));

prepareDays();
for (const seed of chosenSeeds('1,10,20,36,61,211,14009')) {
  const family = drawFamily(seed);
  const { accounts, settings, books, rule, isCarried, isPaper, weather } = family;
  const setup = {
    accounts,
    settings,
    holds: heldAt(family, books),
    isCarried,
    isPaper,
    weather,
    fillsAtOnce: true,
  };
  if (rule)
    scene(`no rule rolls onto a hedge: ${seed}`, setup, async (play) => {
      expect(await rollOntoHedges(play, rule), JSON.stringify(family)).toBe('the hedges stay');
    });
  else
    scene(`each account holds what the button says: ${seed}`, setup, async (play) => {
      const outcome = await pressButtons(play, family);
      diary.note(outcome);
      expect(outcome, JSON.stringify(family)).toBe('all is as the buttons say');
    });
}
