import type { UserSettings } from '../../../model';
import { diceFor } from '../common/dice';
import { areForXts, drawOwnSettings, farLevels, type Unjudged } from '../common/ownSettings';
import { LOT } from '../scenes/brokers';
import { nextLevel } from '../scenes/levels';
import type { Setup } from '../scenes/scene';
import { type Course, drawCourse, drawCutShort } from './course';
import { CE, deeds, HELD, MULTIPLIERS, PE, STOP_ORDER_MS } from './deeds';
import { drawTwists, type Twists } from './twists';

type Drawn = Course & Twists;
export interface Plan extends Drawn {
  /** What the trader has changed of his settings. */
  own: UserSettings;
}

const unjudgedFor = ({
  name,
  level,
  at,
  troubles,
  isCarried,
  isFamilyOnly,
  resting,
  isPaper,
}: Drawn): Unjudged => ({
  except: [
    'primary without orders',
    // In any other scene the accounts have to differ for a while.
    ...(deeds[name]!.isAlike && level !== 'scheduled exit' && !isFamilyOnly ? [] : (['reconciles'] as const)),
    // With this filter the trader does not see what he has carried overnight, and no stop loss closes it.
    ...(isCarried || deeds[name]!.isOvernight ? (['position filter'] as const) : []),
    ...(name === 'sells more' ? (['hedges', 'quantity limit'] as const) : []),
    // On paper the trader opens the positions of the scene himself, by selling.
    ...(isPaper ? (['hedges', 'quantity limit', 'multipliers'] as const) : []),
    // With a stop order, the trader's deed would come before the program's exit.
    ...(level === 'stop loss' && at < STOP_ORDER_MS ? (['stops at the broker'] as const) : []),
    ...(resting ? (['time in force'] as const) : []),
    // Of each slice one lot fills, so the level's exit might be paid before the trader closes a part.
    ...(name === 'closes a part' && troubles[0]?.way === 'cuts short' ? (['slices'] as const) : []),
    // The trader hears of the refusal once the last retry has failed, and each retry takes some four seconds there.
    ...(troubles.some((trouble) => trouble?.way === 'rejects late') ? (['retries'] as const) : []),
  ],
  // The market must pass only the levels that are drawn for the scene.
  at: { max_strike: -5, ...farLevels },
});

/** In a third of the scenes a few settings are changed, by dice of their own, so that CI's scenes stay as they were. */
export const drawPlan = (seed: number): Plan => {
  const course = drawCourse(seed);
  const drawn = { ...course, ...(drawCutShort(seed, course) ?? drawTwists(seed, course)) };
  const dice = diceFor('own settings of refusals', seed);
  const own = dice.chance(0.35) ? drawOwnSettings(dice, unjudgedFor(drawn)) : {};
  return { ...drawn, own, kinds: areForXts(own) ? drawn.kinds.with(0, 'xts') : drawn.kinds };
};

export const setupOf = (plan: Plan): Setup => {
  const { kinds, rate, isDirectCopy, isFamilyOnly, isCarried, weather, lags, limit, isPaper } = plan;
  return {
    accounts: kinds.map((brokerName, account) => ({
      ...{ brokerName, multiplier: MULTIPLIERS[account] },
      ...(account === 0 && { rate_limit: rate, isDirectCopy: +isDirectCopy }),
    })),
    settings: {
      ...plan.own,
      disable_primary: +isFamilyOnly,
      ...(plan.isReconciling && { autoReconcile: 1, reconcileAfter: 5 }),
      ...(plan.nextPart && nextLevel(plan.level, plan.nextPart)),
      ...(plan.resting && { open_order_type: 'Market Protection', limit_price: 1 }),
      ...(limit && { order_slice_lot: 1 }),
    },
    holds: MULTIPLIERS.map((times) => ({ [CE]: -HELD * times * LOT, [PE]: -HELD * times * LOT })),
    ...{ ...plan.opening, fillsAtOnce: true, isCarried, weather, lags, limit, isPaper },
  };
};

export const titleOf = (seed: number, plan: Plan) => {
  const { level, part, name, at, troubles, kinds, isFamilyOnly, rate, reload, weather, isDirectCopy } = plan;
  const { nextPart, resting, limit, isPaper, isReconciling, opening, own } = plan;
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
    Object.keys(own).length > 0 && `he has set ${JSON.stringify(own)}`,
    reload && `the page ${reload.isCrash ? 'crashes' : 'goes'} ${reload.after} ms later`,
  ].filter(Boolean);
  return `${seed}: a ${level} for ${part}; ${accounts.join(', ')}; after ${at} ms he ${name}; ${more.join(', ')}`;
};
