import { isDeepStrictEqual } from 'node:util';
import { diary } from '../common/diary';
import { pass } from '../common/pageLife';
import { symbolOf } from '../scenes/brokers';
import type { Scene } from '../scenes/scene';

const CALL = 'CE 24500';

interface Roll {
  /** How many strikes further out the rule sells the next call. */
  strikes: number;
  arm(play: Scene): unknown;
}

/** Rules that move a sold call, once the index has risen. */
export const rolls = {
  'price action': { strikes: 1, arm: ({ act }) => act((page) => page.addPriceAction(10)) },
  'range check': { strikes: 3, arm: ({ act }) => act((page) => page.addRangeCheck('OTM+1', 'OTM+3')) },
  'straddle rule': { strikes: 1, arm: ({ act }) => act((page) => page.addStraddleRule(24_500, 30)) },
  'moving stop loss': {
    strikes: 1,
    arm: ({ act, price }) =>
      act((page) => page.setLevel('stop loss', symbolOf(CALL), Math.round(price(CALL) + 5), '1 Away1')),
  },
} satisfies Record<string, Roll>;
export type Rule = keyof typeof rolls;

const hedgesOf = ({ holdings }: Scene) =>
  holdings().map((held) => Object.entries(held).filter(([, units]) => units > 0));

/** Tells whether the hedges at the next strike are still there: a sale there would only close them. */
export const rollOntoHedges = async (play: Scene, rule: Rule) => {
  const hedges = hedgesOf(play);
  const isTold = play.listen();
  diary.note(`${rule}, with a hedge at its next strike`);
  rolls[rule].arm(play);
  await pass(2000);
  play.moveTo(24_545);
  await pass(15_000);
  if (!isDeepStrictEqual(hedgesOf(play), hedges)) return `${rule}: ${JSON.stringify(play.holdings())}`;
  // At some brokers a rule only exits.
  return play.holdings()[0]![CALL] && !isTold() ? `${rule}: waits in silence` : 'the hedges stay';
};
