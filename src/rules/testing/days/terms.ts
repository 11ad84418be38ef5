import { isDeepStrictEqual } from 'node:util';
import { now, type UserSettings } from '../../../model';
import { diary } from '../common/diary';
import { LOT, opens } from '../common/options';
import { trueMtm } from '../figures/truth';
import { type Book, CARRIED } from './books';
import type { DayDesk } from './desk';
import type { Day } from './plan';

/** How late the page may hear of the price at which a position was opened. A level is measured from that. */
const HEARD_AFTER = 4000;
/** How long an order that the settings ask for may take to leave. */
const DUE_MS = 3000;
/** How long a stop order may take until it stands at the broker. */
const STANDS_AFTER = 10_000;
/** How far a price, or in rupees the MTM, may have moved since the program has seen it. */
const TREMOR = 0.3;
const MTM_TREMOR = 400;

/** How many units of one option the trader lets the primary hold. */
export const mostOfOne = ({ max_nifty_qty, max_common_qty }: UserSettings): number =>
  Number(max_nifty_qty) || Number(max_common_qty) || Number.POSITIVE_INFINITY;

interface Held {
  since: number;
  least: number;
  most: number;
  passedAt?: number;
}

/**
 * Judges by the brokers' books what the trader's own settings promise: a stop loss and a target for each position,
 * sales of the size that he has set, and no more in one order or in one option than he allows.
 */
export const watchTerms = (
  { settings, accounts, byHand }: Day,
  { books, clients: [client] }: Pick<DayDesk, 'books' | 'clients'>,
  { price }: { price(symbol: string): number },
) => {
  const [primary] = books as [Book];
  const broken = new Set<string>();
  const breach = (what: string) => {
    if (!broken.has(what)) diary.note(`BROKEN ${what}`);
    broken.add(what);
  };
  const number = (value: unknown) => Number(value ?? 0);
  const positions = new Map<string, Held>();
  /** The options on which the trader has set a level of his own. */
  const own = new Set<string>();
  const setsTargets = byHand.some((deed) => /target|level/.test(deed));
  const distance = (points: unknown, type: unknown, from: number) =>
    type === 'Percentage' ? (from * number(points)) / 100 : number(points);

  /** Whether the price has moved by more than this distance, up or down, since the position was opened. */
  const isPassed = (
    { least, most }: Held,
    present: number,
    isUp: boolean,
    points: unknown,
    type: unknown,
  ) => {
    if (!number(points)) return false;
    const level = isUp ? most + distance(points, type, most) : least - distance(points, type, least);
    return isUp ? present > level + TREMOR : level > 0.05 && present < level - TREMOR;
  };
  const judgeLevels = (symbol: string, net: number) => {
    const closing = primary.orders().filter((order) => order.symbol === symbol && !opens(order));
    const isLeaving = closing.some(({ open }) => open > 0);
    const lastAt = closing.at(-1)?.placedAt ?? 0;
    const present = price(symbol);
    let held = positions.get(symbol);
    // What a level for a part leaves gets the next one, from the price of the moment. Any other exit leaves the level.
    if (!held || held.since < lastAt || isLeaving)
      held = { least: present, most: present, ...held, since: now(), passedAt: undefined };
    positions.set(symbol, held);
    if (now() - held.since < HEARD_AFTER) {
      held.least = Math.min(held.least, present);
      held.most = Math.max(held.most, present);
      return;
    }
    const { predefined_sl, sl_type, predefined_target, target_type } = settings;
    const isStopped = !own.has(symbol) && isPassed(held, present, net < 0, predefined_sl, sl_type);
    const isWon = !setsTargets && isPassed(held, present, net > 0, predefined_target, target_type);
    held.passedAt = isStopped || isWon ? (held.passedAt ?? now()) : undefined;
    if (now() - (held.passedAt ?? now()) > DUE_MS)
      breach(
        `${isStopped ? 'stop loss' : 'target'} of ${symbol} held up, from ${held.least}-${held.most} at ${present}`,
      );
  };

  /** When a stop order, or another order that closes the option, was last seen at the broker. */
  const guarded = new Map<string, number>();
  const judgeStopOrder = (symbol: string, net: number) => {
    const isClosing = primary
      .orders()
      .some((order) => order.symbol === symbol && !opens(order) && order.open);
    if (isClosing || !guarded.has(symbol)) guarded.set(symbol, now());
    // The stop loss of a bought option may lie below zero.
    if (net < 0 && now() - guarded.get(symbol)! > STANDS_AFTER) breach(`no stop order stands for ${symbol}`);
  };

  const cap = mostOfOne(settings);
  /** A share of less than a lot may be rounded up to one. */
  const judgeSize = ({ name }: Book, place: number, symbol: string, net: number) => {
    const most = cap * Math.max(1, number(accounts[place]!.multiplier ?? 1));
    if (Math.abs(net) > most) breach(`${name} holds ${net} of ${symbol}, and may hold ${most}`);
  };

  /** Since when the MTM has stood beyond a limit, and what was open then. A limit that has acted is spent. */
  let beyond: { since: number; held: string[] } | undefined;
  let isSpent = settings.isPaperMode === 1;
  const judgeMtm = (symbols: string[]) => {
    const { predefined_mtm_sl: least, predefined_mtm_target: most } = settings;
    if (isSpent || !least || !most) return;
    const mtm = trueMtm(client!);
    const isBeyond = mtm < number(least) - MTM_TREMOR || mtm > number(most) + MTM_TREMOR;
    beyond = isBeyond ? (beyond ?? { since: now(), held: symbols }) : undefined;
    if (!beyond || now() - beyond.since < DUE_MS) return;
    isSpent = true;
    const { held } = beyond;
    const since = beyond.since - DUE_MS;
    const isClosed = (symbol: string) =>
      primary.orders().some((order) => order.symbol === symbol && !opens(order) && order.placedAt > since);
    const open = symbols.filter((symbol) => held.includes(symbol) && !isClosed(symbol));
    if (open.length > 0) breach(`MTM limit held up at ${mtm}: ${open}`);
  };

  const looking = setInterval(() => {
    for (const [place, book] of books.entries())
      for (const [symbol, net] of Object.entries(book.holdings())) judgeSize(book, place, symbol, net);
    const held = primary.holdings();
    for (const symbol of positions.keys()) if (!held[symbol]) positions.delete(symbol);
    for (const symbol of guarded.keys()) if (!held[symbol]) guarded.delete(symbol);
    for (const [symbol, net] of Object.entries(held)) {
      judgeLevels(symbol, net);
      if (settings.sl_broker && !settings.isPaperMode) judgeStopOrder(symbol, net);
    }
    judgeMtm(Object.keys(held));
  }, 250);

  return {
    /** The trader has sold a straddle, and nothing else yet. */
    judgeStraddle: (atm: number, units: number) => {
      const {
        sell_multiplier,
        buy_multiplier,
        is_hedge,
        hedge_interval,
        nifty_interval,
        nifty_hedge_roundoff,
      } = settings;
      const due: Record<string, number> = {};
      const step = number(nifty_hedge_roundoff) || 1;
      const away = number(hedge_interval) * number(nifty_interval ?? 50);
      for (const [type, side] of [
        ['CE', 1],
        ['PE', -1],
      ] as const) {
        due[`NIFTY 11AUG2026 ${type} ${atm}`] = -Math.min(units * number(sell_multiplier ?? 1), cap);
        const strike = side * Math.ceil((side * (atm + side * away)) / step) * step;
        if (is_hedge)
          due[`NIFTY 11AUG2026 ${type} ${strike}`] = Math.min(units * number(buy_multiplier ?? 1), cap);
      }
      const isNew = ([symbol]: [string, number]) => !CARRIED.includes(symbol);
      const held = Object.fromEntries(Object.entries(primary.holdings()).filter(isNew));
      if (!isDeepStrictEqual(held, due))
        breach(`a straddle: ${JSON.stringify(held)} instead of ${JSON.stringify(due)}`);
    },
    /** The trader has set a level of his own on this option. */
    leave: (symbol: string) => void own.add(symbol),
    /** The trader has sold this many units in the option chain. */
    expectSale: (symbol: string, units: number, since: number) => {
      const due = units * number(settings.sell_multiplier ?? 1);
      const held = Math.abs(primary.holdings()[symbol] ?? 0);
      if (settings.max_strike !== undefined || held + due > cap - 5 * LOT) return;
      setTimeout(() => {
        const sold = primary
          .orders()
          .filter((order) => order.symbol === symbol && order.side === 'SELL' && order.placedAt >= since)
          .reduce((sum, { quantity }) => sum + quantity, 0);
        if (sold < due) breach(`of ${due} ${symbol} that he sells, ${sold} are ordered`);
      }, 10_000);
    },
    end: () => {
      clearInterval(looking);
      // A stop order grows with its position, and may be larger than a slice.
      const slice = settings.sl_broker ? 0 : number(settings.order_slice_lot) * LOT;
      for (const { name, orders } of books)
        for (const { symbol, quantity } of orders())
          if (slice && name !== 'PAPER' && quantity > slice)
            breach(`${name} orders ${quantity} ${symbol} at once`);
      return [...broken];
    },
  };
};
