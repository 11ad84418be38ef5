import { LOT } from '../scenes/brokers';
import type { Scene } from '../scenes/scene';
import { CE, closes, deeds, HEDGE, HELD, MULTIPLIERS, owes, PE, type Position } from './deeds';
import type { Plan } from './plan';

/** Even on a slow day an exit has been sent by then. */
const DUE_MS = 5000;
/** So long an exit may fail before the trader has to know. */
const PATIENCE_MS = 12_000;

/** By the brokers' books. */
export const positionsOf = ({ clients, bought }: Scene, plan: Plan): Position[] =>
  [CE, PE, HEDGE].flatMap((option) => {
    const size = option === HEDGE ? 0 : HELD;
    const positions = clients.map((_, account) => {
      const trouble = plan.troubles[account];
      const wasRefused = trouble?.options.includes(option) ?? false;
      const isIdle = plan.isFamilyOnly && account === 0;
      return {
        option,
        account,
        isIdle,
        due: closes(plan.level, option) && !isIdle ? size * (1 - plan.part) : size,
        held: size - bought(account, option) / LOT / MULTIPLIERS[account]!,
        wasRefused,
        isRefused: wasRefused && trouble!.until > plan.at,
      };
    });
    return positions.map((each) => ({ ...each, primary: positions[0]! }));
  });

/** What the accounts are to hold in the end. */
export const holdingsDue = (positions: Position[], plan: Plan) =>
  MULTIPLIERS.map((times, account) => {
    const own = positions.filter((position) => position.account === account);
    const units = own.map((each) => [each.option, -deeds[plan.name]!.leaves(each, plan) * times * LOT]);
    return Object.fromEntries(units.filter(([, size]) => size !== 0));
  });

/** What stays open only because it was refused. */
export const isAgainstHisWill = (position: Position, plan: Plan) => {
  const { leaves } = deeds[plan.name]!;
  const primary = { ...position.primary, isRefused: false };
  return leaves(position, plan) > leaves({ ...position, isRefused: false, primary }, plan);
};

const awaitsPrimary = ({ account, primary }: Position, { isDirectCopy }: Plan) =>
  isDirectCopy && account > 0 && owes(primary);

/** No account waits for another whose broker refuses, but for the primary whose fills it copies. */
export const isHeldUp = (position: Position, plan: Plan) =>
  plan.at > DUE_MS && owes(position) && !position.wasRefused && !awaitsPrimary(position, plan);

/** What has been refused for so long has to be named. */
export const mustBeNamed = (position: Position, plan: Plan) =>
  plan.at > PATIENCE_MS && owes(position) && position.isRefused && !awaitsPrimary(position, plan);
