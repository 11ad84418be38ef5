import { isDeepStrictEqual } from 'node:util';
import { diary } from '../days/diary';
import { diceFor } from '../days/dice';
import { pass } from '../days/pageLife';
import type { Scene } from '../scenes/scene';
import { type Book, copiesOf } from './books';
import { type Family, inUnits } from './plan';
import { presses } from './presses';

const PRESSES = 5;

interface Outcome {
  /** What each account holds; nothing of one that is switched off is looked at. */
  books: readonly Book[];
  off: ReadonlySet<number>;
  /** Whether an error or a warning has named all of these since the press. */
  isTold: ReturnType<Scene['listen']>;
}

/** What a family account alone holds stays open after an exit, and the trader has to hear of it. */
const unnamed = ({ clients }: Scene, { books, off, isTold }: Outcome): string[] =>
  books.flatMap((book, place) =>
    off.has(place) ? [] : Object.keys(book).filter((option) => !isTold(clients[place]!.clientCode, option)),
  );

/** Answers the first press after which an account holds something else than the button says, or of which nobody has told. */
export const pressButtons = async (play: Scene, { seed, accounts, settings, books }: Family) => {
  const dice = diceFor('presses of a day', seed);
  const copies = copiesOf(accounts);
  const off = new Set<number>();
  let due: readonly Book[] = books;
  let shown = 0;
  for (let count = 1; count <= PRESSES; count++) {
    // Only those that are on can be chosen.
    const chosen = dice.pick([0, 1, 1, 2, 2]);
    if (!off.has(chosen)) shown = chosen;
    play.act((page) => page.showAccount(shown + 1));
    if (shown && dice.chance(0.1)) {
      off.add(shown);
      play.act((page) => page.changeAccount(shown + 1, { copyTradeStatus: 0 }));
      await pass(3000);
    }
    const name = dice.pick(Object.keys(presses) as (keyof typeof presses)[]);
    const screen = { shown, isOff: off.has(shown), books: due, settings, act: play.act };
    const isTold = play.listen();
    const next = presses[name]({ ...dice, ...copies, ...screen });
    if (!next) continue;
    const what = `${name} at account ${shown}`;
    diary.note(what);
    const isRefused = next === due;
    due = next.map((book, place) => (off.has(place) ? due[place]! : book));
    const isDone = () => isDeepStrictEqual(play.holdings(), due.map(inUnits));
    await pass(15_000, isDone);
    // Nothing follows.
    await pass(4000);
    if (!isDone()) return `${what}: ${JSON.stringify({ held: play.holdings(), due: due.map(inUnits) })}`;
    if (isRefused && !isTold()) return `${what}: nothing happens, in silence`;
    const left = name === 'exit' ? unnamed(play, { books: due, off, isTold }) : [];
    if (left.length > 0) return `${what}: ${left} stay open, in silence`;
    const isInLine = off.size === 0 && isDeepStrictEqual(due, copies.all(due[0]!));
    if (!isRefused && isInLine && Object.keys(due[0]!).length > 0 && isTold())
      return `${what}: a false alarm`;
  }
  return 'all is as the buttons say';
};
