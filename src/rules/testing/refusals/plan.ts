import { LOT } from '../scenes/brokers';
import { nextLevel } from '../scenes/levels';
import type { Setup } from '../scenes/scene';
import { type Course, drawCourse, drawCutShort } from './course';
import { CE, HELD, MULTIPLIERS, PE } from './deeds';
import { drawTwists, type Twists } from './twists';

export const drawPlan = (seed: number): Plan => {
  const course = drawCourse(seed);
  return { ...course, ...(drawCutShort(seed, course) ?? drawTwists(seed, course)) };
};
export type Plan = Course & Twists;

export const setupOf = (plan: Plan): Setup => {
  const { kinds, rate, isDirectCopy, isFamilyOnly, isCarried, weather, lags, limit, isPaper } = plan;
  return {
    accounts: kinds.map((brokerName, account) => ({
      ...{ brokerName, multiplier: MULTIPLIERS[account] },
      ...(account === 0 && { rate_limit: rate, isDirectCopy: +isDirectCopy }),
    })),
    settings: {
      disable_primary: +isFamilyOnly,
      ...(plan.isReconciling && { autoReconcile: 1, reconcileAfter: 5 }),
      ...(plan.nextPart && nextLevel(plan.level, plan.nextPart)),
      ...(plan.resting && { open_order_type: 'Market Protection', limit_price: 1 }),
      ...(limit && { order_slice_lot: 1 }),
    },
    holds: MULTIPLIERS.map((times) => ({ [CE]: -HELD * times * LOT, [PE]: -HELD * times * LOT })),
    ...{ ...plan.opening, isCarried, weather, lags, limit, isPaper },
  };
};

export const titleOf = (seed: number, plan: Plan) => {
  const { level, part, name, at, troubles, kinds, isFamilyOnly, rate, reload, weather, isDirectCopy } = plan;
  const { nextPart, resting, limit, isPaper, isReconciling, opening } = plan;
  const accounts = troubles.map((trouble, account) =>
    trouble
      ? `${kinds[account]} ${trouble.way} ${trouble.options} for ${trouble.until} ms`
      : `${kinds[account]} is sound`,
  );
  const more = [
    opening.habit && `brokers ${opening.habit.name}`,
    isPaper && 'on paper',
    nextPart && `the next level is for ${nextPart}`,
    resting && `${kinds[resting.account]} lets exits rest for ${resting.until} ms`,
    limit && `brokers take ${limit.orders} orders a second`,
    isFamilyOnly && 'the family trades alone',
    isReconciling && 'it is reconciled',
    isDirectCopy && 'the family copies fills',
    weather === 'slow' && 'all is slow',
    rate > 0 && `${rate} orders a second`,
    reload && `the page ${reload.isCrash ? 'crashes' : 'goes'} ${reload.after} ms later`,
  ].filter(Boolean);
  return `${seed}: a ${level} for ${part}; ${accounts.join(', ')}; after ${at} ms he ${name}; ${more.join(', ')}`;
};
