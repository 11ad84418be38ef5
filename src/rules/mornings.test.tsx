// @vitest-environment jsdom
// What a trader leaves standing in the evening, and what becomes of it in the morning, each drawn from its seed and judged by
// the brokers' books. SEEDS=1-100 or SEEDS=7,19 chooses them; DIARIES names a folder that gets the diary of all.
import { expect, vi } from 'vitest';
import { prepareDays } from './testing/common/page';
import { chosenSeeds } from './testing/common/seeds';
import { liveMorning } from './testing/mornings/course';
import { drawMorning, heldInTheEvening } from './testing/mornings/plan';
import { scene } from './testing/scenes/scene';

await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));

prepareDays();
for (const seed of chosenSeeds('39,43,44,53,2913,10090')) {
  const morning = drawMorning(seed);
  const { accounts, settings, weather, dusk } = morning;
  const holds = accounts.map(heldInTheEvening);
  scene(
    `what he leaves in the evening acts in the morning as it says, or has ended with a notice: ${seed}`,
    { accounts, holds, settings, weather, time: dusk, fillsAtOnce: true },
    async (play) => expect(await liveMorning(play, morning), JSON.stringify(morning)).toEqual([]),
  );
}
