import type { BrokerAccount, UserSettings } from '../../../model';
import { LIVE_KINDS } from '../../../orderupdates/testing/liveAccounts';
import { diceFor } from '../days/dice';
import { LOT } from '../scenes/brokers';
import { type Book, copiesOf, shifted, traded } from './books';
import { type Rule, rolls } from './rolls';

/** A book that is hedged, or is not, and the family that copies it. */
export const drawFamily = (seed: number) => {
  const { pick, chance } = diceFor('presses', seed);
  const accounts: Partial<BrokerAccount>[] = [
    { brokerName: pick(LIVE_KINDS) },
    ...[1, 2].map(() => ({
      brokerName: pick(LIVE_KINDS),
      multiplier: pick([0.5, 2, 3]),
      copy_to: +chance(0.4),
    })),
  ];
  const lots = pick([4, 8]);
  const settings: UserSettings = {
    is_hedge: +chance(0.7),
    ...(chance(0.25) && { max_nifty_qty: lots * LOT }),
    ...(chance(0.25) && { max_strike: 1 }),
  };
  const sold = { 'CE 24500': -lots, 'PE 24500': -lots };
  const hedges = { 'CE 24750': lots, 'PE 24250': lots };
  const roll = diceFor('rolls onto hedges', seed);
  const rule = roll.chance(0.25) ? roll.pick(Object.keys(rolls) as Rule[]) : undefined;
  const inTheWay = rule && { [shifted('CE 24500', rolls[rule].strikes)]: lots };
  let books: Book[] = accounts.map(() => ({}));
  for (const [option, units] of Object.entries({ ...sold, ...(chance(0.6) && hedges), ...inTheWay }))
    books = copiesOf(accounts).trade(books, option, units);
  // The primary has closed it before.
  if (chance(0.4)) books[1] = traded(books[1]!, 'CE 24900', -4);
  return { seed, accounts, settings, books, rule };
};
export type Family = ReturnType<typeof drawFamily>;

export const inUnits = (book: Book) =>
  Object.fromEntries(Object.entries(book).map(([option, lots]) => [option, lots * LOT]));
