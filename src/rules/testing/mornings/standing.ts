import { isDeepStrictEqual } from 'node:util';
import type { TradingAccount } from '../../../../sandbox';
import { clockText, now, timeToday } from '../../../model';
import type { RollingRuleRow } from '../../records';
import type { Dice } from '../common/dice';
import { pass } from '../common/pageLife';
import type { EntryKind } from '../scenes/armRules';
import { LOT, symbolOf } from '../scenes/brokers';
import { CE } from '../scenes/moments';
import type { Scene } from '../scenes/scene';
import { scheduleExit } from '../scheduleExit';
import { imbalanceOf, movePremium, mtmOf, premiumOf } from './prices';

type Held = Record<string, number>;

/** What the trader has left standing, in his own words. */
export interface Left {
  /** How far the market has gone beyond the level today, in the level's own unit. Below 0 it has not reached it. */
  beyond(): number;
  /** A distance this small may come from rounding, or from the moment. */
  tolerance: number;
  /** Moves the market a step towards the level, where that can be reached. */
  push?(): void;
  /** Whether the account at this place holds what it should, once the level has acted. */
  hasActed(held: Held, before: Held, place: number): boolean;
  /** What ends the level, if it is over in the morning. The trader has to hear of it if it is a contract or a day. */
  endsWith?: 'his position' | 'its contract' | 'the day' | 'its page';
  /** The rule may act this very evening. */
  isRoll?: boolean;
  /** The rule needs no position to act. */
  isEntry?: boolean;
  /** What he adds in the morning, before the market opens. */
  atDawn?(): void;
}
const never = () => Number.NEGATIVE_INFINITY;
type Arm = (play: Scene, dice: Dice) => Left | Promise<Left>;

const holds =
  (what: (before: Held, place: number) => Held): Left['hasActed'] =>
  (held, before, place) =>
    isDeepStrictEqual(held, what(before, place));
const holdsNothing = holds(() => ({}));
const holdsAll = holds((before) => before);
const holdsNoCalls = holds((before) =>
  Object.fromEntries(Object.entries(before).filter(([symbol]) => !symbol.includes('CE'))),
);

const holdsHalfTheCalls = holds((before) =>
  Object.fromEntries(
    Object.entries(before).map(([symbol, units]) => [symbol, symbol.includes('CE') ? units / 2 : units]),
  ),
);
const holdsNextCalls = holds((before) =>
  Object.fromEntries(
    Object.entries(before).map(([symbol, units]) => [
      symbol.replace(/(?<=CE )\d+/, (strike) => String(Number(strike) + 50)),
      units,
    ]),
  ),
);

/** How much is sold of calls and of puts, at whatever strikes. */
const sizesOf = (held: Held) =>
  ['CE', 'PE'].map((type) =>
    Object.entries(held).reduce((sum, [symbol, units]) => sum + (symbol.includes(type) ? units : 0), 0),
  );
/** Each account sells as much again as it holds now, whatever it holds by then. */
const sellsAgain = (play: Scene): Left['hasActed'] => {
  const sizes = play.holdings().map(sizesOf);
  return (held, before, place) =>
    isDeepStrictEqual(
      sizesOf(held),
      sizesOf(before).map((units, type) => units + sizes[place]![type]!),
    );
};
/** The positions have moved, to strikes that depend on the moment. At some brokers they are only closed. */
const holdsOthers: Left['hasActed'] = (held, before) => {
  const sizes = sizesOf(before);
  return !holdsAll(held, before, 0) && sizesOf(held).every((units, type) => [0, sizes[type]].includes(units));
};

/** The price of the call has to rise above a level or, with -1, fall below it. */
const priceOfCall = (play: Scene, level: number, sign: 1 | -1 = 1) => ({
  beyond: () => sign * (play.price(CE) - level),
  tolerance: 0.5,
  push: () => play.moveTo(play.spot() + 10 * sign),
});

const priceLevel =
  (kind: 'stop loss' | 'target', qty = '1 E', hasActed = holdsNoCalls): Arm =>
  (play, { between }) => {
    const sign = kind === 'target' ? -1 : 1;
    const level = Math.round(play.price(CE)) + sign * between(8, 20);
    play.act((page) => page.setLevel(kind, symbolOf(CE), level, qty));
    return { ...priceOfCall(play, level, sign), hasActed, endsWith: 'his position' };
  };

/** A rolling rule: when the index leaves a band around 24,500, what the row names goes along. */
const band =
  (row: Partial<RollingRuleRow>, { width: fixed, ...more }: Partial<Left> & { width?: number } = {}): Arm =>
  (play, { between }) => {
    const width = fixed ?? between(55, 80);
    play.act((page) => page.addRollingRule(row, width));
    const gone = () => play.spot() - 24_500;
    const nextStrike = (strike: string) => String(Number(strike) + 50 * Math.sign(gone()));
    return {
      beyond: () => Math.abs(gone()) - width,
      tolerance: 5,
      push: () => play.moveTo(play.spot() + 10 * Math.sign(gone())),
      hasActed: holds((before) =>
        Object.fromEntries(
          Object.entries(before).map(([symbol, units]) => [symbol.replace(/\d+$/, nextStrike), units]),
        ),
      ),
      ...more,
    };
  };

/** Whether the day's first minute is over, in which the MTM may be that of the day before. */
const hasDayBegun = () => now() > timeToday('09:16:01 AM');

/** Makes what the account has sold cheaper, so that it gains this many rupees. */
const gain = (market: Scene['market'], client: TradingAccount, rupees: number) =>
  movePremium(market, premiumOf(market) - rupees / Math.abs(Object.values(client.holdings())[0] ?? LOT));

/** How far an MTM has gone today beyond a level below or above it, and what drives it there, or back first. */
const mtmLevel = (
  { clients, market }: Scene,
  { side, level, place = 0 }: { side: 'below' | 'above'; level: number; place?: number },
) => {
  const sign = side === 'below' ? 1 : -1;
  const evening = market.day;
  // An MTM begins the day at 0. If that has passed the level already, the MTM has to stand before the level first.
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

/** A level of 0 would count as none. */
const levelBeside = (mtm: number, away: number): number => Math.round(mtm + away) || 1;

const mtmLimit =
  (kind: 'SL' | 'Target'): Arm =>
  async (play, { between }) => {
    const side = kind === 'SL' ? 'below' : 'above';
    const away = between(700, 5000) * (kind === 'SL' ? -1 : 1);
    const level = levelBeside(mtmOf(play.clients[0]!), away);
    await play.act((page) => page.setMtmLevel(kind, level));
    return { ...mtmLevel(play, { side, level }), hasActed: holdsNothing };
  };

/** A stop loss that follows each rupee of the day: the trader has a profit in the morning, and loses a part of it. */
const trailingStop: Arm = async ({ act, clients, market }) => {
  const [primary] = clients as [TradingAccount];
  const evening = market.day;
  // The day may have brought a loss already.
  const level = Math.min(0, Math.round(mtmOf(primary))) - 1500;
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
    // The stop loss may follow the day's first step already, or only the next.
    tolerance: 700,
    push: () => gain(market, primary, high - anchor < 3500 ? 500 : -500),
    hasActed: holdsNothing,
  };
};

/** A limit that exits the first family account, by its own MTM or by that of the primary. */
const familyLimit =
  (set: (play: Scene, level: number, side: 'below' | 'above') => unknown, place: number): Arm =>
  async (play, { between, pick }) => {
    const side = pick(['below', 'above'] as const);
    const away = between(700, 5000) * (side === 'below' ? -1 : 1);
    const level = levelBeside(mtmOf(play.clients[place]!), away);
    await set(play, level, side);
    return {
      ...mtmLevel(play, { side, place, level }),
      hasActed: holds((before, at) => (at === 1 ? {} : before)),
    };
  };

const TYPES = ['CE', 'PE'] as const;
type OptionType = (typeof TYPES)[number];

/** Calls and puts each have a level of their own, and only what has passed it is traded. */
const eachByItself = (
  play: Scene,
  beyondOf: (type: OptionType) => number,
  {
    tolerance,
    isTraded = holdsOthers,
    ...more
  }: Pick<Left, 'tolerance' | 'endsWith' | 'isRoll'> & { isTraded?: Left['hasActed'] },
): Left => {
  const most = { CE: Number.NEGATIVE_INFINITY, PE: Number.NEGATIVE_INFINITY };
  const ofType = (held: Held, type: string) =>
    Object.fromEntries(Object.entries(held).filter(([symbol]) => symbol.includes(type)));
  return {
    ...more,
    tolerance,
    beyond: () => {
      for (const type of TYPES) most[type] = Math.max(most[type], beyondOf(type));
      return Math.max(most.CE, most.PE);
    },
    push: () => play.moveTo(play.spot() + 10 * (Math.sign(play.spot() - 24_500) || 1)),
    hasActed: (held, before, place) =>
      TYPES.every((type) => {
        const [now, then] = [ofType(held, type), ofType(before, type)];
        return (
          (most[type] <= tolerance && isDeepStrictEqual(now, then)) ||
          (most[type] >= -tolerance && isTraded(now, then, place))
        );
      }),
  };
};

const STRADDLE = { CE, PE: 'PE 24500' };

/** A rule that moves a sold option once its price has changed by `width` since the sale. */
const priceAction =
  (width: number): Arm =>
  (play) => {
    play.act((page) => page.addPriceAction(width));
    const positions = [...play.clients[0]!.positions.values()];
    const soldAt = (type: OptionType) => {
      const isIt = ({ contract }: (typeof positions)[number]) => contract.symbol === symbolOf(STRADDLE[type]);
      const { sellValue, sellQuantity } = positions.find(isIt)!;
      return sellValue / sellQuantity;
    };
    const prices = { CE: soldAt('CE'), PE: soldAt('PE') };
    const beyond = (type: OptionType) => Math.abs(play.price(STRADDLE[type]) - prices[type]) - width;
    return eachByItself(play, beyond, { tolerance: 1, endsWith: 'its page' });
  };

/** The rule moves at once what is sold at the money, and later what the index has come near to. */
const rangeCheck: Arm = async (play) => {
  play.act((page) => page.addRangeCheck('OTM+1', 'OTM+3'));
  await pass(15_000);
  const strikes = Object.keys(play.holdings()[0]!).map((option) => option.split(' '));
  const strikeOf = (type: OptionType) => Number(strikes.find(([each]) => each === type)?.[1]);
  return eachByItself(play, (type) => 75 - (strikeOf(type) - play.spot()) * (type === 'CE' ? 1 : -1), {
    tolerance: 10,
    isRoll: true,
    endsWith: 'its page',
  });
};

/** A rule that sells as much again once a straddle costs as much as its level. */
const entry =
  (kind: EntryKind): Arm =>
  (play, { between }) => {
    const { act, market } = play;
    const sensex = premiumOf(market, 'SENSEX');
    const level = act((page) => page.addEntry(kind, between(10, 30), 4 * LOT));
    const cheaper = () => (kind === 'pair rule' ? (sensex - premiumOf(market, 'SENSEX')) / 10 : 0);
    return {
      beyond: () => premiumOf(market) + cheaper() - level,
      tolerance: 2,
      push: () => movePremium(market, premiumOf(market) + 3),
      hasActed: sellsAgain(play),
      endsWith: 'its contract',
      isEntry: true,
    };
  };

/** A rule for a time of that day, when the machine sleeps. */
const timed =
  (set: (play: Scene) => unknown): Arm =>
  (play) => {
    set(play);
    return {
      beyond: never,
      tolerance: 0,
      push: () => now() < timeToday('10:59:55 AM') && play.sleepUntil(`${dayOf(now())}T10:59:58`),
      hasActed: holdsAll,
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
    const level = play.spot() + away;
    return {
      beyond: () => play.spot() - level,
      tolerance: 5,
      push: () => play.moveTo(play.spot() + 10),
      hasActed: holdsNoCalls,
      endsWith: 'his position',
    };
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
      hasActed: holdsNothing,
      endsWith: 'its contract',
    };
  },
  'straddle rule': band({ rollingStraddleStrike: '24500-NIFTY' }, { endsWith: 'its contract' }),
  'strangle rule': async (play, dice) => {
    play.act((page) => page.move(symbolOf('PE 24500'), 'Away', 4 * LOT));
    await pass(6000);
    const strikes = { ceRollingStrangleStrike: '24500-NIFTY', peRollingStrangleStrike: '24450-NIFTY' };
    return band({ selectedRollingOption: '2', ...strikes }, { endsWith: 'its contract' })(play, dice);
  },
  'rule for all': band({ selectedRollingOption: '3' }),
  'half interval': band({ selectedRollingOption: '4' }, { width: 25, hasActed: holdsOthers }),
  'auto delta': (play, { between }) => {
    const percent = between(150, 250);
    play.act((page) => page.addAutoDelta(percent, 4 * LOT));
    const [primary] = play.clients as [TradingAccount];
    return {
      beyond: () => imbalanceOf(primary) - percent,
      tolerance: 10,
      push: () => play.moveTo(play.spot() + 10 * Math.sign(play.spot() - 24_500)),
      hasActed: sellsAgain(play),
    };
  },
  'price check': (play, { between }) => {
    const level = Math.round(play.price(CE)) + between(8, 20);
    play.act((page) => page.addPriceCheck(level));
    return { ...priceOfCall(play, level), hasActed: holdsOthers, endsWith: 'its page' };
  },
  'ATM entry': entry('ATM entry'),
  'multi-leg entry': entry('multi-leg entry'),
  'pair rule': entry('pair rule'),
  'churning rule': entry('churning rule'),
  'calendar rule': entry('calendar rule'),
  'ratio rule': entry('ratio rule'),
  'price action': priceAction(10),
  'range check': rangeCheck,
  'timed entry': timed((play) => play.act((page) => page.sellAt('11:00:00 AM', LOT))),
  'timed exit': timed((play) => play.act(() => scheduleExit(50, 3540))),
} satisfies Record<string, Arm>;

/** The stop losses that the settings give every position, by points or by percent of the price. */
const ownStopLoss: Arm = async (play, { between, pick }) => {
  const [distance, sl_type] = [between(10, 25), pick(['Points', 'Percentage'])];
  play.saveSettings({ predefined_sl: distance, sl_type });
  await play.reload();
  await pass(5000);
  const levelOf = (price: number) => price + (sl_type === 'Points' ? distance : (price * distance) / 100);
  const levels = { CE: levelOf(play.price(STRADDLE.CE)), PE: levelOf(play.price(STRADDLE.PE)) };
  return eachByItself(play, (type) => play.price(STRADDLE[type]) - levels[type], {
    tolerance: 0.7,
    isTraded: holdsNothing,
    endsWith: 'his position',
  });
};

export const moreStanding = {
  ...standing,
  'stop loss for a half': priceLevel('stop loss', '1/2 E', holdsHalfTheCalls),
  'target for a half': priceLevel('target', '1/2 E', holdsHalfTheCalls),
  'moving stop loss': priceLevel('stop loss', '1 Away1', holdsNextCalls),
  'stop loss of the settings': ownStopLoss,
} satisfies Record<string, Arm>;
export type Standing = keyof typeof moreStanding;

/** The same, where the index opens far away. */
const far =
  (name: Standing, differs: (left: Left, play: Scene) => Partial<Left>): Arm =>
  async (play, dice) => {
    const left: Left = await moreStanding[name](play, dice);
    return { ...left, ...differs(left, play) };
  };

/** The rule goes after the index, strike by strike, until that is inside the band. */
const followsIndex = ({ beyond }: Left, { spot }: Scene): Partial<Left> => {
  const gone = () => spot() - 24_500;
  const width = Math.abs(gone()) - beyond();
  const strikes = () => 50 * Math.sign(gone()) * Math.floor(Math.abs(gone()) / width);
  return {
    hasActed: holds((before) =>
      Object.fromEntries(
        Object.entries(before).map(([symbol, units]) => [
          symbol.replace(/\d+$/, (strike) => String(Number(strike) + strikes())),
          units,
        ]),
      ),
    ),
  };
};

/** What is sold then lies next to the present index. */
const nearIndex = ({ hasActed }: Left, { spot }: Scene): Partial<Left> => ({
  hasActed: (held, before, place) =>
    hasActed(held, before, place) &&
    Object.entries(held).every(
      ([symbol, units]) => units === before[symbol] || Math.abs(Number(symbol.slice(-5)) - spot()) < 150,
    ),
});

/** Sells at the money soon after the opening, as he has said in the morning. */
const earlyEntry: Arm = (play, { between, pick }) => {
  const seconds = pick([between(0, 10), between(0, 300)]);
  const due = () => timeToday('09:15:00 AM') + 1000 * seconds;
  const left: Left = {
    atDawn: () => play.act((page) => page.sellAt(clockText(due()), 4 * LOT)),
    beyond: () => (now() - due()) / 1000,
    tolerance: 0.5,
    push: () => now() < due() - 3000 && play.sleepUntil(`${dayOf(now())}T${clockOf(due() - 2000)}`),
    hasActed: sellsAgain(play),
    isEntry: true,
  };
  return { ...left, ...nearIndex(left, play) };
};
const clockOf = (time: number) => new Date(time).toTimeString().slice(0, 8);

export const farStanding = {
  ...moreStanding,
  'straddle rule': far('straddle rule', followsIndex),
  'strangle rule': far('strangle rule', followsIndex),
  'rule for all': far('rule for all', followsIndex),
  'ATM entry': far('ATM entry', nearIndex),
  'multi-leg entry': far('multi-leg entry', nearIndex),
  'pair rule': far('pair rule', nearIndex),
  'churning rule': far('churning rule', nearIndex),
  'calendar rule': far('calendar rule', nearIndex),
  'ratio rule': far('ratio rule', nearIndex),
  'timed entry': earlyEntry,
} satisfies Record<Standing, Arm>;
