import { now, seriesOf } from '../../../model';
import { LOT } from '../common/options';
import { watchNotices } from '../lives/board';
import type { Book, BookedOrder } from './books';
import type { DayDesk } from './desk';
import type { Day } from './plan';
import { mostOfOne } from './terms';

/** The options that a notice names. Those of one contract share its name: "NIFTY 11AUG2026 CE 24500, PE 24500". */
const namedIn = (alarm: string): string[] | undefined => {
  let contract = '';
  const named = [...alarm.matchAll(/(\w+ \w+ )?([CP]E \d+)/g)].map(([, own, option]) => {
    contract = own ?? contract;
    return contract + option;
  });
  return named.length > 0 ? named : undefined;
};

/** Before the program warns of an account, it looks again after this time. A rule may have rolled by then. */
const LOOKS_AGAIN_AFTER = 2000;

/** What an account held `age` milliseconds ago. An order that has ended has filled, but for what was withdrawn. */
const heldBefore = (book: Book, age: number): Record<string, number> => {
  const held = book.holdings();
  for (const { symbol, side, quantity, withdrawn = 0, endedAt = 0 } of book.orders())
    if (endedAt > now() - age)
      held[symbol] = (held[symbol] ?? 0) - (side === 'BUY' ? 1 : -1) * (quantity - withdrawn);
  return held;
};

/**
 * Whether the alarm has a cause: `age` milliseconds ago the account was a lot off its share of the primary's positions,
 * or one of its orders waits or was refused. If the alarm names options, only these count. "No rule watches" is true of
 * an option for as long as the account holds it.
 */
const isAnythingWrong = (
  { books }: DayDesk,
  { accounts, settings }: Day,
  place: number,
  alarm: string,
  age = 0,
): boolean => {
  const [book, primary] = [books[place]!, books[0]!];
  const { multiplier, thirdPartyLowerCopy } = accounts[place]!;
  const held = heldBefore(book, age);
  const shares: Record<string, number> = {};
  for (const [symbol, net] of Object.entries(heldBefore(primary, age)))
    shares[book.copyOf(symbol)] = net * Number(multiplier ?? 1);
  /** Whether at least one lot more of the series is uncovered here than at the primary, which has hedges. */
  const lacksHedge = (symbol: string) => {
    const ofSeries = (positions: Record<string, number>) =>
      Object.entries(positions).flatMap(([other, net]) => (seriesOf(other) === seriesOf(symbol) ? net : []));
    const naked = (positions: Record<string, number>) =>
      Math.max(0, -ofSeries(positions).reduce((sum, net) => sum + net, 0));
    const isShort = (held[symbol] ?? 0) < (shares[symbol] ?? 0);
    return isShort && ofSeries(shares).some((net) => net > 0) && naked(held) - naked(shares) >= LOT;
  };
  const isOff = (symbol: string) => {
    const { [symbol]: units = 0 } = held;
    const tolerance = units === 0 && thirdPartyLowerCopy ? 1 : LOT;
    return Math.abs(units - (shares[symbol] ?? 0)) >= tolerance || lacksHedge(symbol);
  };
  const most = mostOfOne(settings) * Number(multiplier ?? 1);
  const isFull = Object.values(held).some((net) => Math.abs(net) > most - LOT);
  if (alarm.includes('Limit reached') && isFull) return true;
  const named = namedIn(alarm);
  if (alarm.includes('No rule watches') && named?.some((symbol) => held[symbol])) return true;
  const isAnyOff = (named ?? Object.keys({ ...held, ...shares })).some(isOff);
  const isWaiting = ({ symbol, open }: BookedOrder) => open > 0 && (named?.includes(symbol) ?? true);
  return isAnyOff || book.refused().length > 0 || book.orders().some(isWaiting);
};

/**
 * Alarms that are true whatever the account holds. On paper, the trader may order an option whose price the page does
 * not have yet, and has to hear that nothing was ordered. A rule has ended if another rule has taken its legs.
 */
const isTrueAnyway = (text: string) =>
  text.endsWith('PaperTrade requires a limit price.') || text.endsWith('and the rule has ended.');

/**
 * Collects the false alarms: they name an account with which nothing was wrong when the program first looked, nor is at
 * that moment, nor ten seconds later. Call the returned function once the day has ended flat, when a notice that still
 * stands has outlived its cause.
 */
export const watchAlarms = (desk: DayDesk, day: Day) => {
  const falseAlarms = new Set<string>();
  const { standing } = watchNotices({
    shown: ({ variant, brokerId, text }) => {
      const alarm = `${variant} [${brokerId}] ${text}`;
      const isAlarm = (variant === 'warning' || variant === 'error') && !isTrueAnyway(text);
      for (const [place, { names }] of desk.books.entries()) {
        const hasCause = (age?: number) => isAnythingWrong(desk, day, place, alarm, age);
        if (
          isAlarm &&
          names.some((name) => alarm.includes(name)) &&
          !hasCause() &&
          !hasCause(LOOKS_AGAIN_AFTER)
        )
          setTimeout(() => hasCause() || falseAlarms.add(alarm), 10_000);
      }
    },
  });
  return () => [...falseAlarms, ...standing()];
};
