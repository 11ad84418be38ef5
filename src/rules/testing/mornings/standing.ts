import type { TradingAccount } from '../../../../sandbox';
import { now, timeToday } from '../../../model';
import type { Dice } from '../days/dice';
import { LOT, symbolOf } from '../scenes/brokers';
import { CE } from '../scenes/moments';
import type { Scene } from '../scenes/scene';
import { scheduleExit } from '../scheduleExit';
import { movePremium, mtmOf, premiumOf } from './prices';

type Held = Record<string, number>;

/** What the trader has left standing, in his own words. */
export interface Left {
  /** By how much the market has gone beyond it today, in its own unit. Below 0 it is still away. */
  beyond(): number;
  /** So little may be a difference in rounding, or of a moment. */
  tolerance: number;
  /** Moves the market a step further towards it, where that can be reached. */
  push?(): void;
  /** What the account at this place holds once it has acted. */
  leaves(held: Held, place: number): Held;
  /** What is over in the morning, and it with that. Of a rule he has to hear it. */
  endsWith?: 'his position' | 'its contract' | 'the day';
  /** It moves what he holds, to strikes that depend on the moment. */
  isRoll?: boolean;
}
const never = () => Number.NEGATIVE_INFINITY;
type Arm = (play: Scene, dice: Dice) => Left | Promise<Left>;

const withoutCalls = (held: Held) =>
  Object.fromEntries(Object.entries(held).filter(([symbol]) => !symbol.includes('CE')));
const oneStrikeUp = (held: Held) =>
  Object.fromEntries(
    Object.entries(held).map(([symbol, units]) => [
      symbol.replace(/\d+$/, (strike) => String(Number(strike) + 50)),
      units,
    ]),
  );

const priceLevel =
  (kind: 'stop loss' | 'target'): Arm =>
  (play, { between }) => {
    const sign = kind === 'target' ? -1 : 1;
    const level = Math.round(play.price(CE)) + sign * between(8, 20);
    play.act((page) => page.setLevel(kind, symbolOf(CE), level, '1 E'));
    return {
      beyond: () => sign * (play.price(CE) - level),
      tolerance: 0.5,
      push: () => play.moveTo(play.spot() + 10 * sign),
      leaves: withoutCalls,
      endsWith: 'his position',
    };
  };

const indexLevel = (play: Scene, level: number) => ({
  beyond: () => play.spot() - level,
  tolerance: 5,
  push: () => play.moveTo(play.spot() + 10),
});

/** In the first minute the MTM may be that of the day before. */
const hasDayBegun = () => now() > timeToday('09:16:01 AM');

/** What he has sold costs so much less. */
const gain = (market: Scene['market'], client: TradingAccount, rupees: number) =>
  movePremium(market, premiumOf(market) - rupees / Math.abs(Object.values(client.holdings())[0] ?? LOT));

/** How far the MTM of an account has gone below a level today, or above it, and what drives it on, or back first. */
const mtmLevel = (
  { clients, market }: Scene,
  { side, level, place = 0 }: { side: 'below' | 'above'; level: number; place?: number },
) => {
  const sign = side === 'below' ? 1 : -1;
  const evening = market.day;
  // Each day begins with 0. A level that lies beyond that can be reached only once the MTM has stood before it.
  let hasStood = level * sign < 0;
  let stoodSince = Number.POSITIVE_INFINITY;
  return {
    beyond: () => {
      const beyond = sign * (level - mtmOf(clients[place]!));
      const stands = beyond < -150 && market.day !== evening && hasDayBegun();
      stoodSince = stands ? Math.min(stoodSince, now()) : Number.POSITIVE_INFINITY;
      hasStood ||= now() - stoodSince > 3000;
      return hasStood ? beyond : Number.NEGATIVE_INFINITY;
    },
    tolerance: 150,
    push: () => gain(market, clients[0]!, hasStood ? -500 * sign : 500 * sign),
  };
};

const mtmLimit =
  (kind: 'SL' | 'Target'): Arm =>
  async (play, { between }) => {
    const side = kind === 'SL' ? 'below' : 'above';
    const away = between(700, 5000) * (kind === 'SL' ? -1 : 1);
    const level = Math.round(mtmOf(play.clients[0]!) + away);
    await play.act((page) => page.setMtmLevel(kind, level));
    return { ...mtmLevel(play, { side, level }), leaves: () => ({}) };
  };

/** It follows each rupee that a day brings: he has a profit in the morning, and loses a part of it. */
const trailingStop: Arm = async ({ act, clients, market }) => {
  const [primary] = clients as [TradingAccount];
  const evening = market.day;
  const level = -1500;
  await act((page) => page.setMtmLevel('SL', level));
  act((page) => page.trailMtm());
  let [anchor, high] = [0, 0];
  return {
    beyond: () => {
      const mtm = mtmOf(primary);
      if (market.day !== evening && hasDayBegun()) {
        anchor ||= Math.max(0, mtm);
        high = Math.max(high, mtm);
      }
      return level + high - anchor - mtm;
    },
    tolerance: 300,
    push: () => gain(market, primary, high - anchor < 3500 ? 500 : -500),
    leaves: () => ({}),
  };
};

/** Of the first family account, by its own MTM or by that of the primary. */
const familyLimit =
  (set: (play: Scene, level: number, side: 'below' | 'above') => unknown, place: number): Arm =>
  async (play, { between, pick }) => {
    const side = pick(['below', 'above'] as const);
    const away = between(700, 5000) * (side === 'below' ? -1 : 1);
    const level = Math.round(mtmOf(play.clients[place]!) + away);
    await set(play, level, side);
    return { ...mtmLevel(play, { side, place, level }), leaves: (held, at) => (at === 1 ? {} : held) };
  };

/** What moves all that he has sold with the market, from the opening on. */
const roll =
  (add: (play: Scene) => unknown): Arm =>
  (play) => {
    add(play);
    return {
      beyond: () => Number.POSITIVE_INFINITY,
      tolerance: 0,
      leaves: (held) => held,
      isRoll: true,
    };
  };

/** What is meant for a time of that day, though the machine sleeps then. */
const timed =
  (set: (play: Scene) => unknown): Arm =>
  (play) => {
    set(play);
    return {
      beyond: never,
      tolerance: 0,
      push: () => now() < timeToday('10:59:55 AM') && play.sleepUntil(`${dayOf(now())}T10:59:58`),
      leaves: (held) => held,
      endsWith: 'the day',
    };
  };
const dayOf = (time: number) => new Date(time).toISOString().slice(0, 10);

export const standing = {
  'stop loss': priceLevel('stop loss'),
  target: priceLevel('target'),
  'spot level': (play, { between }) => {
    const away = between(20, 60);
    play.act((page) => page.setLevel('spot level', symbolOf(CE), away, '1'));
    return { ...indexLevel(play, play.spot() + away), leaves: withoutCalls, endsWith: 'his position' };
  },
  'MTM stop loss': mtmLimit('SL'),
  'MTM target': mtmLimit('Target'),
  'trailing MTM stop loss': trailingStop,
  'limit of an account': familyLimit(
    (play, level, side) =>
      play.act((page) => page.changeAccount(2, { [side === 'below' ? 'sl' : 'target']: level })),
    1,
  ),
  'MTM rule': familyLimit((play, level) => play.act((page) => page.addMtmExit(2, level)), 0),
  'ATM stop loss': (play, { between }) => {
    const level = play.act((page) => page.setAtmLimit('SL', between(10, 30)));
    return {
      beyond: () => premiumOf(play.market) - level,
      tolerance: 2,
      push: () => movePremium(play.market, premiumOf(play.market) + 3),
      leaves: () => ({}),
      endsWith: 'its contract',
    };
  },
  'straddle rule': (play, { between }) => {
    const width = between(55, 80);
    play.act((page) => page.addStraddleRule(24_500, width));
    return { ...indexLevel(play, 24_500 + width), leaves: oneStrikeUp, endsWith: 'its contract' };
  },
  'churning rule': (play) => {
    play.act((page) => page.addChurningRule(symbolOf(CE), LOT, 5000));
    return { beyond: never, tolerance: 0, leaves: (held) => held, endsWith: 'its contract' };
  },
  'price action': roll((play) => play.act((page) => page.addPriceAction(10))),
  'range check': roll((play) => play.act((page) => page.addRangeCheck('OTM+1', 'OTM+3'))),
  'timed entry': timed((play) => play.act((page) => page.sellAt('11:00:00 AM', LOT))),
  'timed exit': timed((play) => play.act(() => scheduleExit(50, 3540))),
} satisfies Record<string, Arm>;
export type Standing = keyof typeof standing;
