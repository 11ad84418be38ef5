// @vitest-environment jsdom
// The trader closes a position, or a part of it, while one to three of its levels are passed, each drawn from its seed.
// In the end nothing is left of it, or a standing notice says so, and no account has been turned round.
// SEEDS=1-100 or SEEDS=7,19 chooses the draws; DIARIES names a folder that gets what has happened.
import { expect, vi } from 'vitest';
import { LIVE_KINDS } from '../orderupdates/testing/liveAccounts';
import { diary } from './testing/common/diary';
import { diceFor } from './testing/common/dice';
import { areForXts, drawOwnSettings } from './testing/common/ownSettings';
import { prepareDays } from './testing/common/page';
import { pass } from './testing/common/pageLife';
import { chosenSeeds } from './testing/common/seeds';
import { LOT, symbolOf } from './testing/scenes/brokers';
import { isLineLate } from './testing/scenes/habits';
import { passLevel, setLevel } from './testing/scenes/levels';
import { drawOpening, type Scene, scene, unnamedOrders, watchTurns } from './testing/scenes/scene';

await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));

const CE = 'CE 24500';
const PE = 'PE 24500';
const HELD = 8 * LOT;
const MULTIPLIERS = [1, 1, 2];

const deeds: Record<string, (play: Scene) => unknown> = {
  'buys all back': ({ act }) => act((page) => page.pressBuy(symbolOf(CE), HELD)),
  'buys a part back': ({ act }) => act((page) => page.pressBuy(symbolOf(CE), 3 * LOT)),
  'buys all back in two steps': async ({ act }) => {
    act((page) => page.pressBuy(symbolOf(CE), 3 * LOT));
    await pass(300);
    act((page) => page.pressBuy(symbolOf(CE), 5 * LOT));
  },
  'exits it': ({ act }) => act((page) => page.exit(symbolOf(CE), HELD)),
  'exits a part': ({ act }) => act((page) => page.exit(symbolOf(CE), 3 * LOT)),
  'exits half of all': ({ act }) => act((page) => page.exitShare(0.5)),
  'exits all': ({ act }) => act((page) => page.exitAll()),
  'does nothing': () => {},
};
const names = Object.keys(deeds);
/** These deeds have dice of their own, so that the scenes that CI runs stay as they were. */
const laterDeeds: typeof deeds = {
  'has a limit order that rests': async ({ act, price }) => {
    act((page) => page.buyAtLimit(symbolOf(CE), 3 * LOT, Math.round(price(CE) - 40)));
    await pass(3000);
  },
  // The program cannot know of such a trade sooner.
  'closes it at his broker': async ({ closeAtBroker }) => {
    closeAtBroker(0, CE, HELD);
    await pass(5000);
  },
  'closes a part at a family broker': async ({ closeAtBroker }) => {
    closeAtBroker(1, CE, 3 * LOT);
    await pass(5000);
  },
};

/** A third of the scenes have changed settings. "Day Wise" would hide, and leave alone, what was carried overnight. */
const drawSettings = (seed: number, isCarried: boolean) => {
  const dice = diceFor('own settings of atOnce', seed);
  return dice.chance(0.35) ? drawOwnSettings(dice, { except: isCarried ? ['position filter'] : [] }) : {};
};

const drawPlan = (seed: number) => {
  const { pick, between, chance } = diceFor('atOnce', seed);
  const own = diceFor('own ways', seed);
  const name = own.chance(0.3) ? own.pick(Object.keys(laterDeeds)) : names[seed % names.length]!;
  const opening = drawOpening(seed);
  const levels = (['stop loss', 'spot level', 'MTM limit'] as const).filter(() => chance(0.6));
  const plan = {
    name,
    levels: levels.length > 0 ? levels : (['stop loss'] as const),
    /** How long after the trader's deed the levels are passed. */
    after: pick([0, between(0, 300), between(0, 3000)]),
    kinds: MULTIPLIERS.map(() => (chance(0.4) ? 'xts' : pick(LIVE_KINDS))),
    isDirectCopy: chance(0.2),
    isCarried: chance(0.5),
    weather: pick(['fair', 'slow'] as const),
    lags: MULTIPLIERS.map(() => (chance(0.3) ? between(500, 2500) : 0)),
    // The program cannot know of a trade past it that its broker does not show, nor that a buy has filled which he
    // still lists as open: a stop loss waits only for orders that are exits.
    opening:
      name.endsWith('broker') || (name.endsWith('in two steps') && isLineLate(opening))
        ? { ...opening, habit: undefined }
        : opening,
  };
  const settings = drawSettings(seed, plan.isCarried);
  return { ...plan, settings, kinds: areForXts(settings) ? plan.kinds.with(0, 'xts') : plan.kinds };
};

/**
 * The other options of which not every account has its share, though no standing notice tells of it. Levels of the
 * settings may have closed or moved them, but nobody buys to open.
 */
const unlikeShares = ({ holdings, names }: Scene, accounts: number[]) => {
  const books = holdings();
  const options = new Set(accounts.flatMap((account) => Object.keys(books[account]!)));
  options.delete(CE);
  return [...options].filter((option) => {
    const shares = accounts.map((account) => (books[account]![option] ?? 0) / MULTIPLIERS[account]!);
    const isAlike = shares.every((share) => share <= 0 && share === shares[0]);
    return !isAlike && !accounts.some((account) => names(account, option));
  });
};

prepareDays();
for (const seed of chosenSeeds('1,2,34,9011,9075')) {
  const { name, levels, after, kinds, isDirectCopy, opening, ...conditions } = drawPlan(seed);
  const isCopying = isDirectCopy && /xts|Kambala/.test(kinds[0]!);
  const { settings } = conditions;
  const more = [
    isCopying && 'the family copies fills',
    opening.habit && `brokers ${opening.habit.name}`,
    Object.keys(settings).length > 0 && `he has set ${JSON.stringify(settings)}`,
  ];
  const title = `${seed}: he ${name}, ${after} ms later a ${levels.join(' and a ')}, at ${kinds.join(', ')}`;
  const setup = {
    accounts: kinds.map((brokerName, account) => ({
      ...{ brokerName, multiplier: MULTIPLIERS[account] },
      ...(account === 0 && { isDirectCopy: +isCopying }),
    })),
    holds: MULTIPLIERS.map((times) => ({ [CE]: -HELD * times, [PE]: -HELD * times })),
    ...{ ...opening, ...conditions, fillsAtOnce: true },
  };
  scene([title, ...more.filter(Boolean)].join('; '), setup, async (play) => {
    const { clients, holdings, standing, asked } = play;
    for (const level of levels) setLevel(play, { level, option: CE, part: 1 });
    await pass(1000);
    const hasTurned = watchTurns(play, CE);
    await { ...deeds, ...laterDeeds }[name]!(play);
    await pass(after);
    diary.note('the levels are passed');
    for (const level of levels) passLevel(play, level);
    const isFamilyOnly = settings.disable_primary === 1;
    const trading = [...clients.keys()].slice(isFamilyOnly ? 1 : 0);
    const open = () => trading.filter((account) => holdings()[account]![CE] !== undefined);
    await pass(30_000, () => open().length === 0);
    await pass(14_000);
    const isNamed = (code: string) => standing().some((text) => text.includes(code));
    const silent = open().filter((account) => !isNamed(clients[account]!.clientCode));
    expect(hasTurned(), 'an account was turned round').toBe(false);
    expect(silent, 'accounts that stay open in silence').toEqual([]);
    expect(unlikeShares(play, trading), 'not every account has its share').toEqual([]);
    if (isFamilyOnly) expect(asked[0], 'orders at a primary that takes none').toEqual([]);
    expect(unnamedOrders(play, CE), 'an order would open it again').toEqual([]);
    for (const account of clients.keys()) play.cancelOrders(account, CE);
    await pass(5000);
    // The event of a cancellation may be lost: then the order book tells of it.
    await pass(15_000, () => standing().length === 0);
    // What a primary keeps while it takes no orders is named for good.
    if (open().length === 0 && !isFamilyOnly) expect(standing(), 'said for nothing').toEqual([]);
  });
}
