import { LIVE_KINDS } from '../../../orderupdates/testing/liveAccounts';
import { type Dice, diceFor } from '../common/dice';
import { type Refusing, slowWaysToRefuse, waysToRefuse } from '../scenes/brokers';
import type { LevelKind } from '../scenes/program';
import { drawOpening } from '../scenes/scene';
import { CE, deeds, MULTIPLIERS, PE } from './deeds';

/** Rejected orders are placed again for this long, whoever has sent them. */
const TRIED_FOR_MS = 12_000;

/** One account is refused what the level closes. Any other may be as well, or be refused the straddle's other half. */
const drawTroubles = ({ chance, pick, between }: Dice) => {
  const unlucky = pick([0, 0, 1, 2]);
  return MULTIPLIERS.map((_, account) => {
    const options = pick(account === unlucky ? [[CE], [CE, PE]] : [[CE], [PE], [CE, PE]]);
    const trouble = { options, way: pick<Refusing>(waysToRefuse), until: between(2, 30) * 1000 };
    return account === unlucky || chance(0.35) ? trouble : undefined;
  });
};

const names = Object.keys(deeds).filter((name) => !deeds[name]!.isOfNext && !deeds[name]!.isLater);
const laterNames = Object.keys(deeds).filter((name) => deeds[name]!.isLater);

/** The seed gives every deed its turn, except those that were added later. All else is drawn. */
export const drawCourse = (seed: number) => {
  const dice = diceFor('refusals', seed);
  const { pick, between, chance } = dice;
  const own = diceFor('own ways', seed);
  const name = own.chance(0.2) ? own.pick(laterNames) : names[seed % names.length]!;
  const {
    isPlain = false,
    isOvernight,
    of = ['stop loss', 'target', 'spot level', 'MTM limit'],
  } = deeds[name]!;
  const level: LevelKind = pick(of);
  const at = between(10, 150) * 100;
  const troubles = drawTroubles(dice);
  // Whether the trader's own order is refused must not depend on a split second.
  for (const trouble of troubles)
    if (trouble && Math.abs(trouble.until - at) < TRIED_FOR_MS) trouble.until = at + TRIED_FOR_MS;
  const slow = diceFor('slow refusals', seed);
  // An exit cut short after one lot is carried on. The judge reckons with that only for deeds that end no exit.
  const ways = isPlain ? slowWaysToRefuse : (['rejects late'] as const);
  if (slow.chance(0.25)) for (const trouble of troubles) if (trouble) trouble.way = slow.pick(ways);
  // Any other way to refuse would hit the trader's own order at the broker as well.
  if (name === 'closes it at a broker') for (const trouble of troubles) if (trouble) trouble.way = 'refuses';
  const kinds = MULTIPLIERS.map(() => (chance(0.4) ? 'xts' : pick(LIVE_KINDS)));
  const isFamilyOnly = chance(0.2) && isPlain;
  return {
    level,
    part: pick(level === 'MTM limit' ? ([1, 0.5] as const) : ([1, 0.5, 0.25] as const)),
    name,
    at,
    troubles,
    kinds,
    lots: between(1, 2),
    newPart: pick([1, 0.5] as const),
    // Trades past the program are not copied from AngleOne or Upstox, nor from a primary that takes no orders.
    other: between(isFamilyOnly || /AngleOne|Upstox/.test(kinds[0]!) ? 1 : 0, 2),
    isFamilyOnly,
    /** Not with deeds that trade at the family alone, because reconciling would undo those. */
    isReconciling: isFamilyOnly && (isOvernight || name === 'lets it go on') && own.chance(0.6),
    /** The primary's orders per second. */
    rate: isPlain ? pick([0, 0, 1, 3]) : 0,
    isCarried: chance(0.5),
    weather: pick(['fair', 'fair', 'slow'] as const),
    lags: MULTIPLIERS.map(() => (chance(0.25) ? between(500, 2500) : 0)),
    /** The family copies the primary's fills. */
    isDirectCopy: chance(0.2) && !name.endsWith('at a broker') && /xts|Kambala/.test(kinds[0]!),
    reload: chance(0.25) ? { after: between(10, 80) * 100, isCrash: chance(0.3) } : undefined,
    opening: drawOpening(seed),
  };
};
export type Course = ReturnType<typeof drawCourse>;

/** How late the page may hear that an exit was cut short. What the trader closes earlier comes on top of that. */
const HEARD_AFTER_MS = 3200;

/**
 * One lot of each exit fills and the rest is cancelled, and the positions show that half a minute later. The trader
 * closes a part while the primary still owes more than this part.
 */
export const drawCutShort = (
  seed: number,
  { name, at, troubles, opening }: Course,
): Partial<Course> | undefined => {
  const dice = diceFor('cut short', seed);
  if (name !== 'closes a part' || !dice.chance(0.4)) return undefined;
  const until = at + dice.between(12, 30) * 1000;
  return {
    at: Math.min(Math.max(at, HEARD_AFTER_MS), 5000),
    part: dice.pick([1, 0.5] as const),
    troubles: troubles
      .with(0, { options: [CE], way: 'cuts short', until })
      .map((trouble) => trouble && { ...trouble, way: 'cuts short' }),
    opening: { ...opening, habit: { name: 'list what was half a minute ago', dice } },
  };
};
