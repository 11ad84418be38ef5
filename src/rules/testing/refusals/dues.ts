import { LOT } from '../scenes/brokers';
import { isLineLate } from '../scenes/habits';
import type { Scene } from '../scenes/scene';
import { CE, closes, deeds, HEDGE, HELD, MULTIPLIERS, owes, PE, type Position, STOP_ORDER_MS } from './deeds';
import type { Plan } from './plan';

/** Even on a slow day, an exit has been sent after this time. */
const DUE_MS = 5000;
/** How long an exit may fail before the trader has to know. */
const PATIENCE_MS = 12_000;

/** By the brokers' books, at the moment of the trader's deed. */
export const positionsOf = ({ clients, bought }: Scene, plan: Plan): Position[] =>
  [CE, PE, HEDGE].flatMap((option) => {
    const size = option === HEDGE ? 0 : HELD;
    const isClosed = closes(plan.level, option);
    const positions = clients.map((_, account) => {
      const trouble = plan.troubles[account];
      const wasRefused = trouble?.options.includes(option) ?? false;
      const isIdle = plan.isFamilyOnly && account === 0;
      return {
        option,
        account,
        isIdle,
        due: isClosed && !isIdle ? size * (1 - plan.part) : size,
        held: size - bought(account, option) / LOT / MULTIPLIERS[account]!,
        wasRefused,
        isRefused: wasRefused && trouble!.until > plan.at,
        isResting: isClosed && !isIdle && plan.resting?.account === account,
      };
    });
    return positions.map((each) => ({ ...each, primary: positions[0]! }));
  });

/** What the accounts should hold in the end. */
export const holdingsDue = (positions: Position[], plan: Plan) =>
  plan.kinds.map((_, account) => {
    const times = MULTIPLIERS[account]!;
    const own = positions.filter((position) => position.account === account);
    const units = own.map((each) => [each.option, -deeds[plan.name]!.leaves(each, plan) * times * LOT]);
    return Object.fromEntries(units.filter(([, size]) => size !== 0));
  });

/** Whether refusals leave more of a position open than the trader wants. */
export const isAgainstHisWill = (position: Position, plan: Plan) => {
  const { leaves } = deeds[plan.name]!;
  const primary = { ...position.primary, isRefused: false };
  return leaves(position, plan) > leaves({ ...position, isRefused: false, primary }, plan);
};

/**
 * Whether a notice may still stand in the end: one about orders that rested before the page was opened stays until the
 * trader closes it, and one names what a scheduled exit has left open that ended with its page.
 */
export const mayStayNamed = ({ resting, reload, level, name }: Plan) =>
  reload
    ? resting !== undefined || level === 'scheduled exit'
    : level === 'scheduled exit' && deeds[name]!.isOvernight === true;

const awaitsPrimary = ({ account, primary }: Position, { isDirectCopy }: Plan) =>
  isDirectCopy && account > 0 && (owes(primary) || primary.isResting);

/** How much later the program's exit may leave because the stop loss stands at the broker. */
const leavesAfter = ({ level, own }: Plan) => (level === 'stop loss' && own.sl_broker ? STOP_ORDER_MS : 0);

/**
 * Whether an account still owes its exit without a reason. No account waits for another whose broker refuses, except
 * for a primary whose fills it copies. Where brokers take few orders a second, some may still have to leave.
 */
export const isHeldUp = (position: Position, plan: Plan) =>
  plan.at > DUE_MS + leavesAfter(plan) &&
  !plan.limit &&
  owes(position) &&
  !position.wasRefused &&
  !awaitsPrimary(position, plan);

/**
 * Whether a notice must name the position: its exit rests, or has been refused for too long. The trader may hear later
 * where two options take turns at one order a second, and where the order line is late.
 */
export const mustBeNamed = (position: Position, plan: Plan) =>
  plan.at > leavesAfter(plan) + PATIENCE_MS * (plan.rate === 1 || isLineLate(plan.opening) ? 2 : 1) &&
  !awaitsPrimary(position, plan) &&
  (position.isResting || (owes(position) && position.isRefused));
