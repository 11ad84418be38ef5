import { type BrokerAccount, BrokersAlias, type UserSettings } from '../../../model';
import { LIVE_KINDS } from '../../../orderupdates/testing/liveAccounts';
import { type Dice, diceFor } from '../common/dice';
import { LOT } from '../common/options';
import { areForXts, drawOwnSettings } from '../common/ownSettings';
import { type Book, copiesOf, EXCHANGE_INTERVAL, shifted, traded } from './books';
import { type Rule, rolls } from './rolls';

/** Settings that a page reads only at its start, or that would change what the trader has to hold. */
const fromStart: (keyof UserSettings)[] = [
  'isPaperMode',
  'isNetWise',
  'hedge_interval',
  'lot_multiplier',
  'nifty_interval',
  'disable_primary',
];
const countsFromStart = (changes: UserSettings): boolean =>
  fromStart.some((name) => changes[name] !== undefined);

/** Draws settings of the trader's own. Some need certain brokers, and some get in each other's way. */
const drawOwn = (dice: Dice, accounts: Partial<BrokerAccount>[]): UserSettings => {
  const changes = drawOwnSettings(dice, {
    at: {
      exit_all_cooldown: 3,
      reconcileAfter: 5,
      max_nifty_qty: 8 * LOT,
      max_common_qty: 8 * LOT,
      // A stop order stands for all that is sold.
      sl_quantity: '1 E',
    },
  });
  const primary = accounts[0]!;
  if (areForXts(changes)) primary.brokerName = BrokersAlias.XTS;
  if (changes.autoReconcile) delete changes.disable_primary;
  // These limits go by what the primary holds.
  if (changes.disable_primary)
    Object.assign(changes, { max_strike: '', max_nifty_qty: 0, max_common_qty: 0 });
  // Where fills are copied, each slice is copied in whole lots of its own.
  primary.isDirectCopy = +(dice.chance(0.2) && !changes.order_slice_lot);
  if (dice.chance(0.3)) accounts[1]!.nifty_multiplier = dice.pick([1, 1.5]);
  return changes;
};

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
  const roll = diceFor('rolls onto hedges', seed);
  const rule = roll.chance(0.25) ? roll.pick(Object.keys(rolls) as Rule[]) : undefined;
  const own = diceFor('settings of presses', seed);
  /** The trader has settings of his own, and uses more of the buttons. */
  const isWider = !rule && own.chance(0.8);
  const changes = isWider ? drawOwn(own, accounts) : {};
  const isCarried = isWider && changes.isNetWise !== 0 && own.chance(0.3);
  const isPaper = isWider && own.chance(0.12);
  const weather = isWider ? own.pick(['fair', 'sound', 'slow'] as const) : 'fair';
  // On paper there is no family, and no broker keeps stop orders. The trader has sold his options himself, one by one.
  if (isPaper) {
    accounts.length = 1;
    Object.assign(changes, { isPaperMode: 1, sl_broker: 0, autoReconcile: 0, disable_primary: 0 });
    Object.assign(changes, { is_hedge: 0, max_strike: '', sell_multiplier: 1 });
  }
  const [isChanged, isTakenBack] = [own.chance(0.5), own.chance(0.5)];
  const isLater = isWider && isChanged && !countsFromStart(changes);
  if (!isLater || isTakenBack) Object.assign(settings, changes);
  const asAtFirst = Object.fromEntries(Object.keys(changes).map((name) => [name, null]));
  /** Settings that the trader changes in the course of the day. */
  const later: UserSettings | undefined = isLater ? (isTakenBack ? asAtFirst : changes) : undefined;
  const copies = copiesOf(accounts, settings);
  const away = (strikes: number) => copies.interval * strikes;
  const sold = { 'CE 24500': -lots, 'PE 24500': -lots };
  const hedges = { [shifted('CE 24500', away(5))]: lots, [shifted('PE 24500', away(5))]: lots };
  const inTheWay = rule && { [shifted('CE 24500', EXCHANGE_INTERVAL * rolls[rule].strikes)]: lots };
  const held = { ...sold, ...(chance(0.6) && !isPaper && hedges), ...inTheWay };
  let books: Book[] = accounts.map(() => ({}));
  for (const [option, units] of Object.entries(held)) books = copies.trade(books, option, units);
  // The first family account holds an option alone, which the primary has closed before.
  if (chance(0.4) && !isPaper && !settings.disable_primary)
    books[1] = traded(books[1]!, isWider ? 'CE 25150' : 'CE 24900', -4);
  return { seed, accounts, settings, later, books, rule, isWider, isCarried, isPaper, weather };
};
export type Family = ReturnType<typeof drawFamily>;

const inUnits = (book: Book) =>
  Object.fromEntries(Object.entries(book).map(([option, lots]) => [option, lots * LOT]));

/** What the brokers list. A primary that takes no orders holds nothing, and is only what the others follow. */
export const heldAt = ({ settings }: Pick<Family, 'settings'>, books: readonly Book[]) =>
  books.map((book, place) => (place === 0 && settings.disable_primary ? {} : inUnits(book)));
