// @vitest-environment jsdom
// The trader or a level trades, pages end at the worst moment, and slow brokers answer the next one, each drawn from
// its seed. In the end every account holds what the trade should leave, or a later page has named it.
// SEEDS=1-100 or SEEDS=7,19 chooses the draws; DIARIES names a folder that gets what has happened.
import { expect, vi } from 'vitest';
import { prepareDays } from './testing/common/page';
import { pass } from './testing/common/pageLife';
import { chosenSeeds } from './testing/common/seeds';
import { CE, type Deed, HELD } from './testing/cutOffs/deeds';
import { deedOf, drawPlan, setupOf, titleOf } from './testing/cutOffs/plan';
import { LOT } from './testing/scenes/brokers';
import { passLevel } from './testing/scenes/levels';
import { type Scene, scene, unnamedOrders, watchTurns } from './testing/scenes/scene';

await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));

/** Names the accounts that have traded beyond the deed, and those that fall short of it though no notice says so. */
const faultsOf = ({ clients, holdings }: Scene, deed: Deed, isSaid = (_name: string) => false) =>
  holdings().flatMap((held, account) => {
    const due = (account === 0 && deed.leavesPrimary) || deed.leaves;
    const { clientCode } = clients[account]!;
    return [...new Set([...Object.keys(held), ...Object.keys(due)])].flatMap((option) => {
      const [has, wanted] = [(held[option] ?? 0) / LOT, due[option] ?? 0];
      const before = option === CE ? -HELD : 0;
      const isTooMuch = Math.sign(has - wanted) !== Math.sign(before - wanted);
      if (has === wanted || (!isTooMuch && isSaid(clientCode))) return [];
      return `${isTooMuch ? 'too much' : 'in silence'}: ${clientCode} has ${has} of ${option}, not ${wanted}`;
    });
  });

prepareDays();
for (const seed of chosenSeeds('7,8,13,14,20,32,39,50,20021,41029,41119,50008,81026')) {
  const plan = drawPlan(seed);
  const { resting, nextPart, pages, gap } = plan;
  const deed = deedOf(plan);
  scene(titleOf(seed, plan), setupOf(plan), async (play) => {
    const { moveTo, listen, reload, lives } = play;
    const hasTurned = watchTurns(play, CE);
    if (resting !== undefined) play.beforeNextOrder(resting, () => moveTo(deed.isFall ? 24_300 : 24_700));
    let isSaid = listen();
    await deed.do(play);
    for (const [place, { lasts, isCrash }] of pages.entries()) {
      await pass(lasts);
      if (place === 0) isSaid = listen();
      await reload({ isCrash, gap });
    }
    await deed.goesOn?.(play);
    await pass(15_000);
    // The resting order fills.
    if (resting !== undefined) moveTo(24_480);
    else if (nextPart) passLevel(play, deed.next!, 2);
    if (lives.dialog()) lives.retryExit();
    await pass(35_000, () => faultsOf(play, deed).length === 0);
    await pass(10_000);
    expect(hasTurned(), 'an account was turned round').toBe(false);
    expect(faultsOf(play, deed, isSaid)).toEqual([]);
    // A new page whose broker is half a minute behind learns only then that the position is closed.
    await pass(25_000, () => unnamedOrders(play, CE).length === 0);
    expect(unnamedOrders(play, CE), 'an order would open it again').toEqual([]);
  });
}
