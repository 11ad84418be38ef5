import { isDeepStrictEqual } from 'node:util';
import { diary } from '../days/diary';
import { diceFor } from '../days/dice';
import { pass } from '../days/pageLife';
import type { Scene } from '../scenes/scene';
import { type Book, copiesOf } from './books';
import { type Family, inUnits } from './plan';
import { presses } from './presses';

const PRESSES = 5;

/** Answers the first press after which an account holds something else than the button says, or of which nobody has told. */
export const pressButtons = async (play: Scene, { seed, accounts, settings, books }: Family) => {
  const dice = diceFor('presses of a day', seed);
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
    const next = presses[name]({ ...dice, ...copiesOf(accounts), ...screen });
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
    const isNamed = (option: string, place: number) => isTold(play.clients[place]!.clientCode, option);
    if (name === 'exit')
      for (const [place, book] of due.entries())
        for (const option of Object.keys(book))
          if (!off.has(place) && !isNamed(option, place))
            return `${what}: ${option} stays at ${place}, in silence`;
  }
  return 'all is as the buttons say';
};
