import { type Dice, diceFor } from '../common/dice';
import type { Setup } from '../scenes/scene';
import type { Course } from './course';
import { CE, deeds, PE, twists } from './deeds';

/** What more can be drawn for a scene. */
export interface Twists {
  nextPart?: 1 | 0.5;
  /** The account whose exits rest at their limit, and for how long after the level has been passed. */
  resting?: { account: number; until: number };
  limit?: Setup['limit'];
  isPaper?: true;
}

/** Draws a stop loss or target for a part of the position. The settings give what is left another one. */
const drawNext = (
  { name, isFamilyOnly }: Course,
  { pick, chance }: Dice,
): (Partial<Course> & Twists) | undefined => {
  const { of, isOvernight } = deeds[name]!;
  // Overnight the options lose their value, and would reach any target.
  const kinds = isOvernight ? ['stop loss' as const] : (['stop loss', 'target'] as const);
  const level = pick(kinds.filter((kind) => !of || of.includes(kind)));
  if (!level) return undefined;
  const isPassed = chance(0.4) && !isFamilyOnly;
  return {
    level,
    part: pick([0.5, 0.25] as const),
    nextPart: pick([1, 0.5] as const),
    ...(isPassed && { name: 'sees the next level passed' }),
  };
};

/** Twists were added later. They have dice of their own, so that the scenes that CI runs stay as they were. */
export const drawTwists = (seed: number, course: Course): Partial<Course> & Twists => {
  const dice = diceFor('twists of refusals', seed);
  const { pick, chance, between } = dice;
  if (chance(0.5)) return {};
  const { troubles, kinds, at } = course;
  const twist = pick(['none', ...twists] as const);
  const next = twist !== 'schedule' && chance(0.6) ? drawNext(course, dice) : undefined;
  const { name, level } = { ...course, ...next };
  if (twist === 'none' || deeds[name]!.except?.includes(twist)) return next ?? {};
  switch (twist) {
    case 'resting': {
      // The higher volatility that passes an MTM limit would put resting orders out of reach. A moved level does not
      // end a resting exit.
      if (level === 'MTM limit' || (name === 'moves the level' && !next)) return {};
      const account = pick([0, 0, 1, 2]);
      const resting = { account, until: at + between(2, 20) * 1000 };
      // A full exit sends the resting exit anew. If the page goes in between, a family account keeps its position, and
      // so does a primary that refuses.
      const isLeftOpen = name === 'exits all' && account > 0 && troubles[0] !== undefined;
      const reload = isLeftOpen ? undefined : course.reload;
      return { ...next, resting, reload, troubles: troubles.with(account, undefined) };
    }
    case 'limit': {
      const refuses = pick(['in words', 'by status'] as const);
      const { opening } = course;
      // Where answers are lost, nobody knows which orders were refused, and the trader has to look for himself.
      const heard = opening.habit?.name === 'lose answers' && { opening: { ...opening, habit: undefined } };
      if (!chance(0.5)) return { ...next, ...heard, rate: 0, limit: { orders: 10, refuses } };
      // With so few orders a second, three tries a second apart do not bring all orders of a full exit through. Orders
      // that still wait for their turn end with their page.
      return {
        ...heard,
        ...{ name: 'exits all', level: 'stop loss', part: 0.25, isFamilyOnly: false, reload: undefined },
        ...{ troubles: troubles.map(() => undefined), rate: 0, limit: { orders: 3, refuses } },
      };
    }
    case 'paper': {
      // The account service refuses the paper orders of every option.
      const trouble = troubles[0] && { ...troubles[0], options: [CE, PE] };
      const alone = {
        rate: 0,
        isFamilyOnly: false,
        isDirectCopy: false,
        lags: [0],
        kinds: kinds.slice(0, 1),
      };
      return { ...next, ...alone, troubles: [trouble], isPaper: true };
    }
    case 'schedule': {
      // A scheduled exit ends with its page, whatever else the trader has done by then.
      const reload = course.name === 'lets it go on' ? course.reload : undefined;
      // If the family trades alone and the scheduled exit ends early, what an account keeps depends on all others.
      const isFamilyOnly = course.isFamilyOnly && !reload && !deeds[name]!.isOvernight;
      return { level: 'scheduled exit', part: pick([1, 0.5, 0.25] as const), reload, isFamilyOnly };
    }
  }
};
