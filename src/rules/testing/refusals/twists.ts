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

/** A stop loss or target for a part, whose rest gets another one from the settings. */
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

/** What came to the scenes later has dice of its own: those that CI runs stay as they were. */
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
      // A higher volatility would leave what rests out of reach. Of a level that he moves see the one that he takes away.
      if (level === 'MTM limit' || (name === 'moves the level' && !next)) return {};
      const account = pick([0, 0, 1, 2]);
      const resting = { account, until: at + between(2, 20) * 1000 };
      // It is withdrawn to be sent anew. Where the page goes just then, a family account keeps it, as does a primary that refuses.
      const isLeftOpen = name === 'exits all' && account > 0 && troubles[0] !== undefined;
      const reload = isLeftOpen ? undefined : course.reload;
      return { ...next, resting, reload, troubles: troubles.with(account, undefined) };
    }
    case 'limit': {
      const refuses = pick(['in words', 'by status'] as const);
      const { opening } = course;
      // Where answers are lost, nobody knows which orders were refused: he has to look.
      const heard = opening.habit?.name === 'lose answers' && { opening: { ...opening, habit: undefined } };
      if (!chance(0.5)) return { ...next, ...heard, rate: 0, limit: { orders: 10, refuses } };
      // So few that three tries, a second apart, do not bring all orders of an exit of everything through. With its page ends
      // what still waits for its turn.
      return {
        ...heard,
        ...{ name: 'exits all', level: 'stop loss', part: 0.25, isFamilyOnly: false, reload: undefined },
        ...{ troubles: troubles.map(() => undefined), rate: 0, limit: { orders: 3, refuses } },
      };
    }
    case 'paper': {
      // The account service refuses whatever is traded.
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
      // It ends with its page, whatever else he has done by then.
      const reload = course.name === 'lets it go on' ? course.reload : undefined;
      // Where the family trades alone and it ends early, each account looks to all others.
      const isFamilyOnly = course.isFamilyOnly && !reload && !deeds[name]!.isOvernight;
      return { level: 'scheduled exit', part: pick([1, 0.5, 0.25] as const), reload, isFamilyOnly };
    }
  }
};
