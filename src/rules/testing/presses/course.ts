import { isDeepStrictEqual } from 'node:util';
import { diary } from '../common/diary';
import { diceFor } from '../common/dice';
import { pass } from '../common/pageLife';
import { withoutExpiry } from '../scenes/brokers';
import type { Scene } from '../scenes/scene';
import { type Book, copiesOf } from './books';
import { type Family, heldAt } from './plan';
import { morePresses, type PressName, presses } from './presses';

const PRESSES = 5;
const MORE_PRESSES = 12;

interface Outcome {
  /** What each account holds. An account that is switched off is not looked at. */
  held: ReturnType<typeof heldAt>;
  off: ReadonlySet<number>;
  /** Whether an error or a warning has named all of these since the press. */
  isTold: ReturnType<Scene['listen']>;
}

/** What a family account alone holds stays open after an exit, and the trader has to hear of it. */
const unnamed = ({ clients }: Scene, { held, off, isTold }: Outcome): string[] =>
  held.flatMap((units, place) =>
    off.has(place) ? [] : Object.keys(units).filter((option) => !isTold(clients[place]!.clientCode, option)),
  );

/** The units for which stop orders stand at the primary's broker, by option: below 0, like the positions they guard. */
const guarded = ({ clients }: Scene) => {
  const units: Record<string, number> = {};
  for (const { triggerPrice, status, side, quantity, contract } of clients[0]!.orders)
    if (triggerPrice > 0 && side === 'BUY' && /waiting|open|replaced/.test(status))
      units[contract.symbol] = (units[contract.symbol] ?? 0) - quantity;
  return withoutExpiry(units);
};
const soldOf = (held: Record<string, number>) =>
  Object.fromEntries(Object.entries(held).filter(([, units]) => units < 0));

/** Returns the first press after which an account does not hold what the button says, or of which nobody has told. */
export const pressButtons = async (play: Scene, family: Family) => {
  const { seed, accounts, later, books, isPaper } = family;
  const settings = { ...family.settings };
  const dice = diceFor('presses of a day', seed);
  const copies = copiesOf(accounts, settings);
  const off = new Set<number>();
  /** What each account holds once all copies and reconciles are done. */
  const settled = (next: readonly Book[], before = next) =>
    (settings.autoReconcile ? copies.all(next[0]!) : next).map((book, place) =>
      off.has(place) ? before[place]! : book,
    );
  let due: readonly Book[] = settled(books);
  const isDone = () => isDeepStrictEqual(play.holdings(), heldAt(family, due));
  const isGuarded = () =>
    isDeepStrictEqual(guarded(play), settings.sl_broker ? soldOf(play.holdings()[0]!) : {});
  const settle = async () => {
    // A reconcile counts down first.
    if (settings.autoReconcile) await pass(12_000);
    await pass(15_000, () => isDone() && isGuarded());
    // No further order may follow.
    await pass(4000);
  };
  if (settings.autoReconcile || settings.sl_broker) await settle();
  let shown = 0;
  for (let count = 1; count <= (family.isWider ? MORE_PRESSES : PRESSES); count++) {
    if (later && count === 4) {
      diary.note(`he sets ${JSON.stringify(later)}`);
      play.act((page) => page.changeSettings(later));
      Object.assign(settings, later);
      due = settled(due);
      await settle();
      if (!isDone() || !isGuarded())
        return `the settings: ${JSON.stringify(play.holdings())}, ${JSON.stringify(guarded(play))}`;
    }
    // Only accounts that are switched on can be chosen.
    const chosen = dice.pick([0, 1, 1, 2, 2]);
    if (!off.has(chosen) && chosen < accounts.length) shown = chosen;
    if (shown === 0 && settings.disable_primary) continue;
    if (!isPaper) play.act((page) => page.showAccount(shown + 1));
    if (shown && dice.chance(0.1)) {
      off.add(shown);
      play.act((page) => page.changeAccount(shown + 1, { copyTradeStatus: 0 }));
      await pass(3000);
    }
    const name = dice.pick(Object.keys(family.isWider ? morePresses : presses) as PressName[]);
    const screen = { shown, isOff: off.has(shown), books: due, settings, act: play.act };
    const isTold = play.listen();
    const next = morePresses[name]({ ...dice, ...copies, ...screen });
    if (!next) continue;
    const what = `${name} at account ${shown}`;
    diary.note(what);
    const isRefused = next === due;
    due = settled(next, due);
    if (name === 'exit an account') {
      due = due.with(shown, {});
      off.add(shown);
    }
    await settle();
    if (!isDone()) return `${what}: ${JSON.stringify({ held: play.holdings(), due: heldAt(family, due) })}`;
    if (!isGuarded()) return `${what}: the stop orders are ${JSON.stringify(guarded(play))}`;
    if (isRefused && !isTold()) return `${what}: nothing happens, in silence`;
    const left = name === 'exit' ? unnamed(play, { held: heldAt(family, due), off, isTold }) : [];
    if (left.length > 0) return `${what}: ${left} stay open, in silence`;
    const isInLine = off.size === 0 && isDeepStrictEqual(due, copies.all(due[0]!));
    if (!isRefused && isInLine && Object.keys(due[0]!).length > 0 && isTold())
      return `${what}: a false alarm`;
  }
  return 'all is as the buttons say';
};
