import type { UserSettings } from '../../../model';
import type { Dice } from '../days/dice';
import { LOT, symbolOf } from '../scenes/brokers';
import type { Scene } from '../scenes/scene';
import { type Book, type Copies, shifted, traded } from './books';

export interface Screen extends Dice, Copies {
  act: Scene['act'];
  /** What each account holds. */
  books: readonly Book[];
  /** The place of the account that he looks at. */
  shown: number;
  /** It is switched off: no key trades there, nor from there elsewhere. */
  isOff: boolean;
  settings: UserSettings;
}
/** Answers what each account is to hold then, if it is switched on; nothing where there was nothing to press. */
type Press = (screen: Screen) => readonly Book[] | undefined;

/** A row that he sees, and as much of it as leaves whole lots at every account. */
const drawRow = ({ books, shown, pick, chance, atPrimary, factor }: Screen) => {
  const rows = Object.entries(books[shown]!);
  if (rows.length === 0) return undefined;
  const [option, held] = pick(rows);
  const own = atPrimary(option, shown);
  const isAlone = !books[0]![own];
  const isDivisible = isAlone || (held / factor(shown)) % 4 === 0;
  return { option, own, isAlone, held, lots: isDivisible && chance(0.5) ? held / 2 : held };
};

/** Sold so near to the money only where he holds it already: he has ruled that out. */
const isTooNear = ({ settings, books }: Screen, option: string): boolean => {
  const [type, strike] = option.split(' ');
  const away = (Number(strike) - 24_500) * (type === 'CE' ? 1 : -1);
  return Boolean(settings.max_strike) && !books[0]![option] && away < 50 * Number(settings.max_strike);
};

/** How many lots more of an option his own limit lets him hold. */
const roomFor = ({ settings, books }: Screen, option: string): number =>
  (Number(settings.max_nifty_qty) || Number.POSITIVE_INFINITY) / LOT - Math.abs(books[0]![option] ?? 0);

const closeByKey: Press = (screen) => {
  const { act, books, shown, isOff, factor, trade } = screen;
  const row = drawRow(screen);
  if (!row) return undefined;
  const { option, own, held, lots, isAlone } = row;
  act((page) => page.pressKey(held < 0 ? 'buy' : 'sell', symbolOf(option), Math.abs(lots) * LOT));
  if (isOff) return books;
  return isAlone
    ? books.with(shown, traded(books[shown]!, option, -lots))
    : trade(books, own, -lots / factor(shown));
};

const move =
  (direction: 'Away' | 'Close', isByKey: boolean): Press =>
  (screen) => {
    const { act, books, shown, isOff, factor, trade } = screen;
    const row = drawRow(screen);
    if (!row) return undefined;
    const { option, own, held, lots, isAlone } = row;
    const strikes = direction === 'Away' ? 1 : -1;
    const target = shifted(own, strikes);
    // One that is held the other way would be closed by that.
    if (books.some((book) => Number(book[target] ?? 0) * held < 0)) return undefined;
    // A part of it would be another trade.
    const isTooMuch = !isAlone && roomFor(screen, target) < Math.abs(lots / factor(shown));
    act((page) =>
      isByKey
        ? page.pressKey(`move${direction}`, symbolOf(option), Math.abs(lots) * LOT)
        : page.pressCell(`Move ${direction} ${lots === held ? 1 : '1/2'}`, symbolOf(option)),
    );
    if (isOff || isTooMuch || isTooNear(screen, target)) return books;
    if (isAlone) {
      const left = traded(books[shown]!, option, -lots);
      return books.with(shown, traded(left, shifted(option, strikes), lots));
    }
    const units = lots / factor(shown);
    return trade(trade(books, own, -units), target, units);
  };

/** At the money, with its hedge five strikes away. */
const sell: Press = (screen) => {
  const { act, books, pick, trade, settings } = screen;
  const type = pick(['CE', 'PE']);
  const option = `${type} 24500`;
  const hedge = shifted(option, 5);
  const room = roomFor(screen, option);
  // A part of it would be another trade.
  if (room > 0 && Math.min(room, roomFor(screen, hedge)) < 4) return undefined;
  act((page) => page.sell(symbolOf(option), 4 * LOT));
  if (room <= 0 || isTooNear(screen, option)) return books;
  const sold = trade(books, option, -4);
  return settings.is_hedge ? trade(sold, hedge, 4) : sold;
};

/** What a family account alone holds stays. */
const exit =
  (share: 0.5 | 1): Press =>
  ({ act, books, copied }) => {
    const [primary] = books as [Book];
    if (share < 1 && Object.values(primary).some((lots) => lots % 4 !== 0)) return undefined;
    act((page) => page.exitPositions(share));
    return books.map((book, place) =>
      Object.keys(primary).reduce((left, own) => {
        const option = copied(own, place);
        return traded(left, option, -share * (book[option] ?? 0));
      }, book),
    );
  };

const reconcile: Press = ({ act, books, all }) => {
  act((page) => page.reconcile());
  return all(books[0]!);
};

export const presses = {
  'close by a key': closeByKey,
  'move away by a key': move('Away', true),
  'move close by a key': move('Close', true),
  'move away in a cell': move('Away', false),
  'move close in a cell': move('Close', false),
  'sell in the chain': sell,
  exit: exit(1),
  'exit a half': exit(0.5),
  reconcile,
} satisfies Record<string, Press>;
