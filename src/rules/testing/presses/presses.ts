import type { UserSettings } from '../../../model';
import type { Dice } from '../common/dice';
import { LOT, symbolOf } from '../scenes/brokers';
import type { Scene } from '../scenes/scene';
import { type Book, type Copies, EXCHANGE_INTERVAL, shifted, traded } from './books';
import type { CellName } from './grid';

export interface Screen extends Dice, Copies {
  act: Scene['act'];
  /** What each account holds. */
  books: readonly Book[];
  /** The place of the account that the trader looks at. */
  shown: number;
  /** The shown account is switched off: no key trades there, nor from there at other accounts. */
  isOff: boolean;
  settings: UserSettings;
}
/** Returns what each account should hold then, if it is switched on; undefined where there was nothing to press. */
type Press = (screen: Screen) => readonly Book[] | undefined;

/** Draws a row that the trader sees, and a part of it that leaves whole lots at every account. */
const drawRow = ({ books, shown, pick, chance, atPrimary, factor }: Screen) => {
  const rows = Object.entries(books[shown]!);
  if (rows.length === 0) return undefined;
  const [option, held] = pick(rows);
  const own = atPrimary(option, shown);
  const isAlone = !books[0]![own];
  const isDivisible = isAlone ? held % 2 === 0 : (held / factor(shown)) % 4 === 0;
  return { option, own, isAlone, held, lots: isDivisible && chance(0.5) ? held / 2 : held };
};
type Row = NonNullable<ReturnType<typeof drawRow>>;

/** Whether the trader has ruled out options so near to the money. One that he holds already he may still trade. */
const isTooNear = ({ settings, books, interval }: Screen, option: string): boolean => {
  const [type, strike] = option.split(' ');
  const away = (Number(strike) - 24_500) * (type === 'CE' ? 1 : -1);
  const strikes = settings.max_strike ?? '';
  return strikes !== '' && !books[0]![option] && away < interval * Number(strikes);
};

/** Without a value there is no limit. */
const lotsIn = (units: UserSettings['max_quantity']): number =>
  (Number(units) || Number.POSITIVE_INFINITY) / LOT;

/** How many lots of an option the trader may hold. */
const capOf = ({ settings }: Screen): number => lotsIn(settings.max_nifty_qty || settings.max_common_qty);

/** How many lots of an option the trader may still buy or, with -1, sell. */
const roomFor = (screen: Screen, option: string, side: number): number =>
  capOf(screen) - side * (screen.books[0]![option] ?? 0);

/** Whether the field takes this many lots, unless they only close a position. */
const mayType = ({ settings }: Screen, lots: number): boolean => lots <= lotsIn(settings.max_quantity);

/** The first button of each cell has the usual quantity, the others have shares of the position. */
const buttonFor = ({ settings }: Screen, { lots, held }: Row): string | number => {
  const usual = Number(settings.lot_multiplier ?? 1);
  if (Math.abs(lots) === usual) return usual * LOT;
  return lots === held ? '1' : '1/2';
};

const closed = ({ books, shown, factor, trade }: Screen, { option, own, lots, isAlone }: Row) =>
  isAlone
    ? books.with(shown, traded(books[shown]!, option, -lots))
    : trade(books, own, -lots / factor(shown));

const close =
  (isByKey: boolean): Press =>
  (screen) => {
    const { act, books, isOff } = screen;
    const row = drawRow(screen);
    if (!row) return undefined;
    const { option, held, lots } = row;
    const side = held < 0 ? 'buy' : 'sell';
    act((page) =>
      isByKey
        ? page.pressKey(side, symbolOf(option), Math.abs(lots) * LOT)
        : page.pressCell('Exit', buttonFor(screen, row), symbolOf(option)),
    );
    return isOff ? books : closed(screen, row);
  };

/** At the primary, closing too much opens the other side. What a family account shows can only be closed. */
const closeTooMuch: Press = (screen) => {
  const { act, books, shown, isOff, trade } = screen;
  const row = drawRow(screen);
  if (!row) return undefined;
  const { option, own, held } = row;
  const typed = 2 * Math.abs(held);
  if (!mayType(screen, typed) || Math.abs(held) > capOf(screen)) return undefined;
  act((page) => page.pressKey(held < 0 ? 'buy' : 'sell', symbolOf(option), typed * LOT));
  if (isOff) return books;
  return shown === 0 ? trade(books, own, -2 * held) : closed(screen, { ...row, lots: held });
};

const move =
  (pointsOf: (screen: Screen) => number, cell: CellName, key?: 'moveAway' | 'moveClose'): Press =>
  (screen) => {
    const { act, books, shown, isOff, factor, trade } = screen;
    const row = drawRow(screen);
    if (!row) return undefined;
    const { option, own, held, lots, isAlone } = row;
    const points = pointsOf(screen);
    const target = shifted(own, points);
    // The move would close a position that is held the other way.
    if (books.some((book) => Number(book[target] ?? 0) * held < 0)) return undefined;
    // Where the limit leaves room for only a part, nothing is moved: that would be another trade.
    const isTooMuch = !isAlone && roomFor(screen, target, Math.sign(held)) < Math.abs(lots / factor(shown));
    act((page) =>
      key
        ? page.pressKey(key, symbolOf(option), Math.abs(lots) * LOT)
        : page.pressCell(cell, buttonFor(screen, row), symbolOf(option)),
    );
    if (isOff || isTooMuch || isTooNear(screen, target)) return books;
    if (isAlone) {
      const left = traded(books[shown]!, option, -lots);
      return books.with(shown, traded(left, shifted(option, points), lots));
    }
    const units = lots / factor(shown);
    return trade(trade(books, own, -units), target, units);
  };
const strikes =
  (count: number) =>
  ({ interval }: Screen) =>
    interval * count;
const chosenStrike = ({ interval, settings }: Screen) =>
  Number(settings.initial_move_to ?? 3) * (settings.moveToOrginalInterval ? EXCHANGE_INTERVAL : interval);

const hedgeOf = ({ settings, interval }: Screen, option: string): string => {
  const [type, strike] = shifted(option, interval * Number(settings.hedge_interval ?? 5)).split(' ');
  const step = Number(settings.nifty_hedge_roundoff) || 1;
  const round = type === 'CE' ? Math.ceil : Math.floor;
  return `${type} ${round(Number(strike) / step) * step}`;
};

/** Sells `lots` at the primary with `hedged` of a hedge. Returns undefined where a limit would leave another trade. */
const sold = (screen: Screen, option: string, lots: number, hedged: number, press: () => void) => {
  const { books, trade } = screen;
  const hedge = hedgeOf(screen, option);
  const room = roomFor(screen, option, -1);
  // The limit would cut the sale to a part, which would be another trade.
  if (room > 0 && (room < lots || roomFor(screen, hedge, 1) < hedged)) return undefined;
  press();
  if (room <= 0 || isTooNear(screen, option)) return books;
  const naked = trade(books, option, -lots);
  return hedged > 0 ? trade(naked, hedge, hedged) : naked;
};

/** Sells an option at the money, with its hedge. */
const sell: Press = (screen) => {
  const { act, pick, settings } = screen;
  const option = `${pick(['CE', 'PE'])} 24500`;
  const hedged = settings.is_hedge ? 4 * Number(settings.buy_multiplier ?? 1) : 0;
  return sold(screen, option, 4 * Number(settings.sell_multiplier ?? 1), hedged, () =>
    act((page) => page.sell(symbolOf(option), 4 * LOT)),
  );
};

const buyBack: Press = ({ act, books, pick, chance, trade }) => {
  const shorts = Object.entries(books[0]!).filter(([, lots]) => lots < 0 && lots % 4 === 0);
  if (shorts.length === 0) return undefined;
  const [option, held] = pick(shorts);
  const lots = chance(0.5) ? held / 2 : held;
  act((page) => page.buy(symbolOf(option), -lots * LOT));
  return trade(books, option, -lots);
};

/** Makes a position larger, with a hedge if the trader has set it so. */
const add: Press = (screen) => {
  const { act, books, shown, isOff, factor, isWhole, trade, settings } = screen;
  const row = drawRow(screen);
  if (!row) return undefined;
  const button = buttonFor(screen, row);
  const more = Math.abs(row.lots / factor(shown));
  const hasShares = !settings.isLotWiseAdd || typeof button === 'number';
  // What only this account holds would stand beside its copy.
  if (row.isAlone || !isWhole(more) || !hasShares) return undefined;
  const press = () => act((page) => page.pressCell('Add', button, symbolOf(row.option)));
  if (row.held > 0) {
    if (roomFor(screen, row.own, 1) < more) return undefined;
    press();
    return isOff ? books : trade(books, row.own, more);
  }
  const next = sold(screen, row.own, more, settings.hedge_on_position_add ? more : 0, press);
  return isOff && next ? books : next;
};

/** Exits the whole book, or half of it. What only a family account holds stays. */
const exit =
  (share: 0.5 | 1): Press =>
  ({ act, books, copied, settings }) => {
    const [primary] = books as [Book];
    if (share < 1 && Object.values(primary).some((lots) => lots % 4 !== 0)) return undefined;
    act((page) => page.tradeAll('Exit', share));
    if (settings.disable_primary) return books;
    return books.map((book, place) =>
      Object.keys(primary).reduce((left, own) => {
        const option = copied(own, place);
        return traded(left, option, -share * (book[option] ?? 0));
      }, book),
    );
  };

/** Trades lots of each position of the primary's, unless the trader's limit would cut one of the orders. */
const tradeEach = (screen: Screen, lotsOf: (held: number) => number, press: () => void) => {
  const { books, trade, isWhole, settings } = screen;
  const orders = Object.entries(books[0]!).map(([option, held]) => ({ option, held, lots: lotsOf(held) }));
  const isCut = ({ option, held, lots }: (typeof orders)[number]) =>
    lots * held > 0 && roomFor(screen, option, Math.sign(lots)) < Math.abs(lots);
  if (orders.length === 0 || orders.some((order) => !isWhole(order.lots) || isCut(order))) return undefined;
  press();
  if (settings.disable_primary) return books;
  return orders.reduce<readonly Book[]>((all, { option, lots }) => trade(all, option, lots), books);
};

const addToAll: Press = (screen) =>
  tradeEach(
    screen,
    (held) => held / 2,
    () => screen.act((page) => page.tradeAll('Add', 0.5)),
  );

const match: Press = (screen) => {
  const press = () => screen.act((page) => page.matchAll(4 * LOT));
  return mayType(screen, 4) ? tradeEach(screen, (held) => 4 * Math.sign(held) - held, press) : undefined;
};

/** Exits a family account, which also switches it off. One that holds nothing goes on copying. */
export const exitAccount: Press = ({ act, books, shown, isOff }) => {
  if (shown === 0 || isOff || Object.keys(books[shown]!).length === 0) return undefined;
  act((page) => page.safeExit(shown + 1));
  return books.with(shown, {});
};

const reconcile: Press = ({ act, books, all, settings }) => {
  act((page) => page.reconcile());
  return all(settings.disable_primary ? {} : books[0]!);
};

export const presses = {
  'close by a key': close(true),
  'move away by a key': move(strikes(1), 'Move Away', 'moveAway'),
  'move close by a key': move(strikes(-1), 'Move Close', 'moveClose'),
  'move away in a cell': move(strikes(1), 'Move Away'),
  'move close in a cell': move(strikes(-1), 'Move Close'),
  'sell in the chain': sell,
  exit: exit(1),
  'exit a half': exit(0.5),
  reconcile,
} satisfies Record<string, Press>;

export const morePresses = {
  ...presses,
  'close too much by a key': closeTooMuch,
  'close in a cell': close(false),
  'add in a cell': add,
  'move two away': move(strikes(2), 'Move Two Away'),
  'move two close': move(strikes(-2), 'Move Two Close'),
  'move to a strike': move(chosenStrike, 'Move To'),
  'buy back in the chain': buyBack,
  'add to all': addToAll,
  match,
  'exit an account': exitAccount,
} satisfies Record<string, Press>;
export type PressName = keyof typeof morePresses;
