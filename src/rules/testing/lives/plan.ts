import { BrokersAlias } from '../../../model';
import { LIVE_KINDS } from '../../../orderupdates/testing/liveAccounts';
import { diceFor } from '../days/dice';
import { faults } from './faults';
import { guards } from './guards';

const names = Object.keys(faults);

/** Each fault has its turn; all else is drawn. */
export const drawLife = (seed: number) => {
  const { pick, chance, between } = diceFor('course', seed);
  const fault = names[seed % names.length]!;
  const kinds = faults[fault]!.kinds ?? LIVE_KINDS;
  return {
    seed,
    fault,
    kind: kinds.includes(BrokersAlias.XTS) && chance(0.3) ? BrokersAlias.XTS : pick(kinds),
    family: faults[fault]!.atFamily || chance(0.4) ? pick(LIVE_KINDS) : undefined,
    guard: pick(guards),
    lots: between(1, 3),
    /** How long the outside is at fault, and when the market passes the level, counted from its beginning. */
    lasts: between(15, 60) * 1000,
    passesAfter: between(0, 12) * 1000,
  };
};
