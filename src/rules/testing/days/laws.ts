import { now, seriesOf } from '../../../model';
import { diary } from '../common/diary';
import { isTurned, opens } from '../common/options';
import { pass } from '../common/pageLife';
import type { OutsideTrade } from '../common/weather';
import { watchNotices } from '../lives/board';
import type { Book, BookedOrder } from './books';
import { DUE_MS, watchStops } from './stops';

/** Longer than the program waits for any order, shorter than its countdown to a report of mismatches. */
const QUIET = 13_000;

/** A position that an exit has turned round. */
interface Turn {
  book: Book;
  symbol: string;
  /** `since` says when the exit was placed, `seenAt` when the turn was seen. */
  since: number;
  seenAt: number;
  /** When the position was seen to be turned round no longer. */
  endedAt?: number;
}

/** Follows the errors that the trader sees. A standing one is seen until it is taken down. */
const followErrors = () => {
  const errors: { key: unknown; seenAt: number; text: string }[] = [];
  watchNotices({
    shown: ({ key, variant, persist, brokerId, text }) => {
      const seenAt = persist ? Number.POSITIVE_INFINITY : now();
      if (variant === 'error') errors.push({ key, seenAt, text: `${brokerId} ${text}` });
    },
    closed: (notice) => {
      const error = errors.findLast(({ key }) => key === notice.key);
      if (error) error.seenAt = Math.min(error.seenAt, now());
    },
  });
  return (since: number, { names }: Book, symbol = '') =>
    errors.some(
      ({ seenAt, text }) =>
        seenAt >= since && text.includes(symbol) && names.some((name) => text.includes(name)),
    );
};

/** How long the page may take to hear of a fill on a slow day. */
const HEARD_AFTER = 1600;

/** How long the program waits at most for an entry that its exit has to close. */
const RESTS_AFTER = 10_000;

/**
 * 1. An exit only closes. 2. What stays open is named; where nothing from outside has gone wrong, nothing stays open.
 * 3. In a market that stands still, orders stop. 4. A stop loss that the price has passed leaves at once. These laws
 * know the brokers' books and the notices, and nothing of the program.
 */
export const watchLaws = (
  books: Book[],
  outside: readonly OutsideTrade[],
  {
    isFair,
    areFillsCopied,
    price,
  }: { isFair: boolean; areFillsCopied: boolean; price: (symbol: string) => number },
) => {
  const broken = new Map<string, string>();
  const breach = (law: string, { name }: Book, symbol: string, what: string) => {
    const key = `${law}: ${name} ${symbol}`;
    if (broken.has(key)) return;
    broken.set(key, `${key} ${what}`);
    diary.note(`BROKEN ${key} ${what}`);
  };
  const isNamed = followErrors();

  /** Positions that an exit has turned round because the page had not heard of a trade in time. */
  const unforeseen = new Map<string, Turn>();
  /** Such turns from their first sight on, including those that did not last. */
  const seen = new Map<string, Turn>();
  /** Whether the account only follows a primary that was turned round before: the family is brought in line with it. */
  const followsPrimary = (book: Book, symbol: string, since: number) =>
    [...unforeseen.values()].some(
      (turn) =>
        turn.book === books[0] &&
        turn.seenAt < since &&
        since < (turn.endedAt ?? Number.POSITIVE_INFINITY) &&
        book.copyOf(turn.symbol) === symbol,
    );
  /** Finds the turned position that a rule has rolled to this option, as it rolls any position. */
  const rolledFrom = (book: Book, symbol: string, since: number) => {
    const rolled = book.orders().filter((order) => opens(order) && Math.abs(order.placedAt - since) < 2000);
    return [...unforeseen.values(), ...seen.values()].find(
      (turn) =>
        turn.book === book &&
        turn.symbol !== symbol &&
        seriesOf(turn.symbol) === seriesOf(symbol) &&
        rolled.some((order) => order.symbol === turn.symbol),
    );
  };
  /**
   * Whether the account has copied a resting order of the primary's, which happens when that fills. The trader has been
   * told that the order rests.
   */
  const copiesNamed = (book: Book, symbol: string, exitAt: number) => {
    const [primary] = books as [Book];
    const own = Object.keys(primary.holdings()).find((held) => book.copyOf(held) === symbol);
    const isNew = book
      .orders()
      .some((order) => order.symbol === symbol && opens(order) && order.placedAt > exitAt);
    return book !== primary && isNew && isNamed(exitAt, primary, `${own} waits at the broker`);
  };
  /**
   * Whether the account alone holds the option: a price rule rolls each account by itself, and the primary's broker may
   * have had no time for its order. Such a position gets no exit, but is named.
   */
  const isHeldAlone = (book: Book, symbol: string, exitAt: number) => {
    const [primary] = books as [Book];
    const lastOf = (opener: Book, isMeant: (option: string) => boolean) =>
      opener.orders().findLast((order) => opens(order) && isMeant(order.symbol))?.placedAt ?? 0;
    const openedAt = lastOf(book, (option) => option === symbol);
    const primaryOpenedAt = lastOf(primary, (option) => book.copyOf(option) === symbol);
    // A copy comes with the primary's order, or with its fill.
    const isAlone = book !== primary && openedAt > primaryOpenedAt + book.longestWait + HEARD_AFTER;
    return isAlone && isNamed(exitAt, book, symbol);
  };
  /** The exit that has turned a position round, and whether the page could not yet know of the trade behind it. */
  const causeOf = (book: Book, symbol: string, net: number) => {
    const trades = outside.filter((trade) => trade.clientCode === book.name && trade.symbol === symbol);
    const closing = book
      .orders()
      .findLast(
        (order) =>
          order.symbol === symbol &&
          order.side === (net > 0 ? 'BUY' : 'SELL') &&
          trades.every(({ orderId }) => orderId !== order.id),
      );
    const since = closing?.placedAt ?? 0;
    const isUnforeseen = trades.some(({ time, toldAt }) => time <= since && since <= toldAt);
    return { turn: { book, symbol, since, seenAt: now() }, isUnforeseen };
  };
  const judgeTurn = (book: Book, symbol: string, net: number) => {
    const { turn, isUnforeseen } = causeOf(book, symbol, net);
    const { since } = turn;
    const key = `${book.name} ${symbol}`;
    const origin = rolledFrom(book, symbol, since);
    if (isUnforeseen) unforeseen.set(key, turn);
    else if (origin) unforeseen.set(key, { ...origin, symbol });
    else if (!followsPrimary(book, symbol, since)) breach('turned round', book, symbol, `${net}`);
  };

  // Two orders may overtake each other, so a turn counts only when it has lasted for three looks.
  let looks = new Map<string, number>();
  const looking = setInterval(() => {
    const before = looks;
    looks = new Map();
    for (const turn of unforeseen.values())
      if (!isTurned(turn.symbol, turn.book.holdings()[turn.symbol] ?? 0)) turn.endedAt ??= now();
    for (const book of books)
      for (const [symbol, net] of Object.entries(book.holdings())) {
        if (!isTurned(symbol, net)) continue;
        const count = (before.get(book.name + symbol) ?? 0) + 1;
        looks.set(book.name + symbol, count);
        if (count === 3) judgeTurn(book, symbol, net);
        else if (count === 1) {
          const { turn, isUnforeseen } = causeOf(book, symbol, net);
          if (isUnforeseen) seen.set(`${book.name} ${symbol}`, turn);
        }
      }
  }, 1000);

  /** Whether an order that opens something has rested at a broker before. It may fill at the moment of the exit. */
  const hasRested = (exitAt: number) =>
    books.some((book) =>
      book.orders().some((order) => {
        const { placedAt, endedAt = Number.POSITIVE_INFINITY } = order;
        return opens(order) && placedAt < exitAt && endedAt > placedAt + RESTS_AFTER;
      }),
    );
  /** Whether only the program itself can have kept an exit from closing all. */
  const isSound = (exitAt: number) =>
    isFair && outside.length === 0 && !hasRested(exitAt) && !books.some((book) => book.refused().length > 0);

  /** Judges a stop loss that the price has passed: by now, exits must have left for all that is held. */
  const judgeStop = (symbol: string, passedAt: number): boolean => {
    const [primary] = books as [Book];
    const orders = primary.orders().filter((order) => order.symbol === symbol);
    // An exit that has rested at the broker is withdrawn first.
    const isBegun = ({ withdrawn, endedAt = 0 }: BookedOrder) =>
      withdrawn && now() - endedAt < DUE_MS + HEARD_AFTER;
    if (orders.some(isBegun)) return false;
    const isNews = ({ endedAt = Number.POSITIVE_INFINITY }: BookedOrder) => endedAt > passedAt - HEARD_AFTER;
    if (!isSound(passedAt) || orders.some((order) => opens(order) && isNews(order))) return true;
    const leaving = orders.reduce((sum, order) => sum + (opens(order) ? 0 : order.open), 0);
    const held = Math.abs(primary.holdings()[symbol] ?? 0);
    if (leaving < held) breach('stop loss held up', primary, symbol, `${held - leaving}`);
    return true;
  };
  const held = (symbol: string) => books[0]?.holdings()[symbol] ?? 0;
  const stops = watchStops({ price, held }, judgeStop);

  /** Whether an exit rests at the broker: the trader has protected his orders, and the market has moved. */
  const restsAt = (book: Book, symbol: string) =>
    book.orders().some((order) => order.symbol === symbol && !opens(order) && order.open > 0);
  /** Whether a family account waits for the fill of a resting exit of the primary's, as it copies fills, not orders. */
  const awaitsFill = (book: Book, symbol: string) => {
    const [primary] = books as [Book];
    const isOwn = (own: string) => book.copyOf(own) === symbol && restsAt(primary, own);
    return areFillsCopied && Object.keys(primary.holdings()).some(isOwn);
  };

  return {
    followStop: stops.follow,
    /** Lets the market stand still until no order has come for a while. No account may buy and sell by turns then. */
    comeToRest: async () => {
      const since = now();
      const lastOrder = () => Math.max(since, ...books.map((book) => book.lastOrderAt()));
      await pass(6 * QUIET, () => now() - lastOrder() > QUIET);
      for (const book of books) {
        // An order that leaves later than this was decided while the market stood still.
        const orders = book.orders().filter(({ placedAt }) => placedAt > since + book.longestWait);
        for (const { symbol, placedAt } of orders) {
          const sides = orders.filter((order) => order.symbol === symbol).map(({ side }) => side[0]);
          if (/(B+S+){3}|(S+B+){3}/.test(sides.join('')) || placedAt > since + 5 * QUIET)
            breach('restless', book, symbol, sides.join(''));
        }
      }
    },
    /** Judges an exit that was meant to leave the whole book flat or, with a symbol, that option of the primary's. */
    isFlatOrNamed: (exitAt: number, takers: Book[], symbol?: string) => {
      for (const book of takers)
        for (const [held, net] of Object.entries(book.holdings())) {
          if (symbol && held !== book.copyOf(symbol)) continue;
          if (isHeldAlone(book, held, exitAt)) continue;
          if (isSound(exitAt) && !restsAt(book, held) && !awaitsFill(book, held))
            breach('open without need', book, held, `${net}`);
          const isForeseen = !unforeseen.has(`${book.name} ${held}`);
          if (isNamed(exitAt, book, isForeseen ? held : '') || copiesNamed(book, held, exitAt)) continue;
          breach('open in silence', book, held, `${net}`);
        }
    },
    end: () => {
      clearInterval(looking);
      stops.end();
      for (const { book, symbol, since } of unforeseen.values())
        if (!isNamed(since, book)) breach('turned in silence', book, symbol, '');
      return [...broken.values()];
    },
  };
};
