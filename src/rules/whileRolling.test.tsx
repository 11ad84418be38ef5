// @vitest-environment jsdom
// A roll buys back what the trader holds and sells the next strike, and a broker refuses one of the two. No account may
// end with both, or with neither in silence.
import { expect, vi } from 'vitest';
import { prepareDays } from './testing/common/page';
import { pass } from './testing/common/pageLife';
import { LOT, symbolOf, tooSoon } from './testing/scenes/brokers';
import { passLevel, setLevel } from './testing/scenes/levels';
import { CE, FAMILY, HELD, NEXT, PRIMARY, playMoments } from './testing/scenes/moments';
import type { Scene } from './testing/scenes/scene';

await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));

/** Moves a position. The primary's broker has rejected the buy of that before it answers, and does so for a while. */
const rejectBuyOfRoll = async (play: Scene, option: string, forMs: number) => {
  const [direction, bought] = option === CE ? (['Away', CE] as const) : (['Close', 'CE 24750'] as const);
  play.fail(PRIMARY, { kind: 'late', on: 'POST', delay: 300, times: 1 });
  const end = play.refuse(PRIMARY, [bought], 'rejects');
  play.act((page) => page.move(symbolOf(option), direction, HELD * LOT));
  await pass(forMs);
  end();
  await pass(5000);
};

const refuse = ({ clients: [primary] }: Scene, side: 'BUY' | 'SELL') => {
  const place = primary!.place.bind(primary);
  primary!.place = (terms) => {
    if (terms.side === side) throw tooSoon['by status']();
    return place(terms);
  };
};

/** Arms a price action whose exits rest at the brokers. Returns what lets each fill. */
const restPriceAction = async ({ act, moveTo, rest }: Scene) => {
  const ends = [PRIMARY, FAMILY].map(rest);
  act((page) => page.addPriceAction(10));
  await pass(1000);
  moveTo(24_560);
  await pass(2000);
  return ends;
};

prepareDays();
playMoments({
  'beside a primary that takes no orders an account sells as much as it has bought back, also of its own': {
    accounts: [
      { brokerName: 'xts' },
      ...[3, 1].map((multiplier) => ({ brokerName: 'Zerodha' as const, multiplier })),
    ],
    settings: { disable_primary: 1 },
    holds: [{}, { [CE]: -4 * LOT }, { [CE]: -2 * LOT }],
    happens: async ({ act }) => {
      act((page) => page.showAccount(2));
      act((page) => page.pressCell('Move Away', '1', symbolOf(CE)));
      await pass(5000);
    },
    leaves: [{}, { [NEXT]: -4 }, { [NEXT]: -2 }],
  },
  'a rule that is strikes behind as the page starts rolls the family no further than the primary': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'Zerodha', multiplier: 1 }],
    holds: [{ [CE]: -HELD * LOT, 'PE 24500': -HELD * LOT }],
    fillsAtOnce: true,
    weather: 'slow',
    happens: async (play) => {
      play.act((page) => page.addStraddleRule(24_500, 62));
      await pass(3000);
      await play.nextMorning('2026-08-11T09:15:04', () => play.moveTo(24_750));
      await pass(30_000);
    },
    leaves: [
      { 'CE 24700': -HELD, 'PE 24700': -HELD },
      { 'CE 24700': -HELD, 'PE 24700': -HELD },
    ],
  },
  'a rule that is strikes behind as the machine wakes rolls the family as far as the primary': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'Kotak', multiplier: 1 }],
    holds: [{ [CE]: -HELD * LOT, 'PE 24500': -HELD * LOT }],
    fillsAtOnce: true,
    happens: async (play) => {
      play.act((page) => page.addStraddleRule(24_500, 62));
      await pass(3000);
      play.sleepUntil('2026-08-11T09:15:04');
      play.moveTo(24_750);
      await pass(30_000);
    },
    leaves: [
      { 'CE 24700': -HELD, 'PE 24700': -HELD },
      { 'CE 24700': -HELD, 'PE 24700': -HELD },
    ],
  },
  'a rule does not wait for a family account whose session has ended in the morning': {
    holds: [{ [CE]: -HELD * LOT, 'PE 24500': -HELD * LOT }],
    happens: async (play) => {
      play.act((page) => page.addStraddleRule(24_500, 30));
      await pass(3000);
      play.fail(FAMILY, { kind: 'refuse' });
      await play.nextMorning();
      await pass(20_000);
      play.moveTo(24_535);
      await pass(2000);
      expect(play.holdings()[PRIMARY]).toEqual({ [NEXT]: -HELD * LOT, 'PE 24550': -HELD * LOT });
    },
    leaves: [
      { [NEXT]: -HELD, 'PE 24550': -HELD },
      { [CE]: -HELD, 'PE 24500': -HELD },
    ],
  },
  'a stop loss that moves an option closes it, and sells nothing onto a hedge': {
    holds: [{ [CE]: -HELD * LOT, [NEXT]: HELD * LOT }],
    happens: async (play) => {
      const hasRead = play.listen();
      setLevel(play, { level: 'stop loss', option: CE, part: 'Away' });
      await pass(1000);
      passLevel(play, 'stop loss');
      await pass(5000);
      expect(hasRead('Only the exit of the roll is sent')).toBe(true);
    },
    leaves: [{ [NEXT]: HELD }, { [NEXT]: HELD }],
  },
  'the put is named that no rule watches once a stop loss has moved the call of its straddle': {
    holds: [{ [CE]: -HELD * LOT, 'PE 24500': -HELD * LOT }],
    happens: async (play) => {
      play.act((page) => page.addStraddleRule(24_500, 60));
      setLevel(play, { level: 'stop loss', option: CE, part: 'Away' });
      await pass(1000);
      play.moveTo(24_550);
      await pass(5000);
      expect(play.names(PRIMARY, 'PE 24500')).toBe(true);
    },
    leaves: [
      { [NEXT]: -HELD, 'PE 24500': -HELD },
      { [NEXT]: -HELD, 'PE 24500': -HELD },
    ],
  },
  'it is no alarm that an exit of everything keeps a roll from selling': {
    happens: async (play) => {
      play.tellLate(FAMILY, 500);
      const hasRead = play.listen();
      play.act((page) => page.move(symbolOf(CE), 'Away', HELD * LOT));
      await pass(50);
      play.act((page) => page.exitAll());
      await pass(5000);
      expect(hasRead('not sold')).toBe(false);
    },
    leaves: [{}, {}],
  },
  'on paper it is no alarm that a stop loss moves nothing because an MTM limit is closing all': {
    isPaper: true,
    accounts: [{ brokerName: 'xts' }],
    happens: async (play) => {
      const hasRead = play.listen();
      setLevel(play, { level: 'stop loss', option: CE, part: 'Away' });
      setLevel(play, { level: 'MTM limit', option: CE, part: 1 });
      await pass(1000);
      passLevel(play, 'stop loss');
      await pass(5000);
      expect(hasRead('not sold')).toBe(false);
    },
    leaves: [{}],
  },
  'on paper, too, the put of a straddle rolls though an MTM limit is closing its call': {
    isPaper: true,
    accounts: [{ brokerName: 'xts' }],
    holds: [{ [CE]: -HELD * LOT, 'PE 24500': -HELD * LOT }],
    happens: async ({ act, moveTo }) => {
      act((page) => page.addStraddleRule(24_500, 50));
      act((page) => page.setLevel('MTM limit', symbolOf(CE), 1000, '1 L'));
      await pass(1000);
      moveTo(24_600);
    },
    leaves: [{ 'PE 24550': -HELD }],
  },
  'a rule sells no hedge that he has just bought at its next strike': {
    holds: [{ [CE]: -HELD * LOT, 'PE 24500': -HELD * LOT }],
    happens: async ({ act, moveTo }) => {
      act((page) => page.addStraddleRule(24_500, 50));
      await pass(1000);
      act((page) => page.buy(symbolOf(NEXT), HELD * LOT));
      moveTo(24_560);
    },
    leaves: [
      { [CE]: -HELD, 'PE 24500': -HELD, [NEXT]: HELD },
      { [CE]: -HELD, 'PE 24500': -HELD, [NEXT]: HELD },
    ],
  },
  'a spread of one strike is rolled whole: its sold call comes to where its bought one was': {
    holds: [{ [CE]: -HELD * LOT, [NEXT]: HELD * LOT }],
    happens: async ({ act, moveTo }) => {
      act((page) => page.rollCallsAt(24_500, 50));
      await pass(1000);
      moveTo(24_560);
    },
    leaves: [
      { [NEXT]: -HELD, 'CE 24600': HELD },
      { [NEXT]: -HELD, 'CE 24600': HELD },
    ],
  },
  'an account whose broker takes the buy of a roll and rejects it keeps what it holds, and sells nothing': {
    happens: (play) => rejectBuyOfRoll(play, CE, 10_000),
    leaves: [{ [CE]: -HELD }, { [NEXT]: -HELD }],
  },
  'an account whose broker rejects the buy of a new hedge keeps the old one': {
    settings: { retryOrder: 0 },
    holds: [{ [CE]: -HELD * LOT, 'CE 24800': HELD * LOT }],
    happens: (play) => rejectBuyOfRoll(play, 'CE 24800', 10_000),
    leaves: [
      { [CE]: -HELD, 'CE 24800': HELD },
      { [CE]: -HELD, 'CE 24750': HELD },
    ],
  },
  'where the buy goes through when it is placed again, the sale follows': {
    happens: (play) => rejectBuyOfRoll(play, CE, 500),
    leaves: [{ [NEXT]: -HELD }, { [NEXT]: -HELD }],
  },
  'where the exchange cancels a part of the buy, as much is sold as has been bought': {
    happens: async (play) => {
      play.refuse(PRIMARY, [CE], 'cuts short');
      play.act((page) => page.move(symbolOf(CE), 'Away', HELD * LOT));
      await pass(10_000);
    },
    leaves: [{ [CE]: 1 - HELD, [NEXT]: -1 }, { [NEXT]: -HELD }],
  },
  'where a part of the buy is cancelled, nothing is sold if the family copies the primary’s orders': {
    accounts: [
      { brokerName: 'xts', isDirectCopy: 1 },
      { brokerName: 'Zerodha', multiplier: 1 },
    ],
    happens: async (play) => {
      play.refuse(PRIMARY, [CE], 'cuts short');
      play.act((page) => page.move(symbolOf(CE), 'Away', HELD * LOT));
      await pass(10_000);
    },
    leaves: [{ [CE]: 1 - HELD }, { [CE]: -HELD }],
  },
  'a hedge that is rejected once the old one has been sold is named': {
    accounts: [{ brokerName: 'xts' }],
    holds: [{ [CE]: -HELD * LOT, 'CE 24800': HELD * LOT }],
    happens: async (play) => {
      const hasRead = play.listen();
      play.refuse(PRIMARY, ['CE 24750'], 'rejects late');
      play.act((page) => page.move(symbolOf('CE 24800'), 'Close', HELD * LOT));
      await pass(20_000);
      expect(hasRead('CE 24750 was rejected after')).toBe(true);
    },
    leaves: [{ [CE]: -HELD }],
  },
  'a part that a roll was to buy back is named where it is rejected late, until he has closed as much': {
    settings: { retryOrder: 0 },
    happens: async (play) => {
      play.refuse(PRIMARY, [CE], 'rejects late');
      play.act((page) => page.move(symbolOf(CE), 'Away', LOT));
      await pass(20_000);
      expect(play.names(PRIMARY, CE)).toBe(true);
      play.act((page) => page.exit(symbolOf(NEXT), LOT));
      await pass(10_000);
      expect(play.names(PRIMARY, CE)).toBe(false);
    },
    leaves: [{ [CE]: -HELD }, { [CE]: 1 - HELD }],
  },
  'what a roll has sold at the family alone is named, until it is closed': {
    happens: async (play) => {
      refuse(play, 'SELL');
      play.act((page) => page.move(symbolOf(CE), 'Away', HELD * LOT));
      await pass(5000);
      expect(play.names(FAMILY, NEXT)).toBe(true);
      play.act((page) => page.reconcile());
      await pass(10_000);
      expect(play.standing()).toEqual([]);
    },
  },
  'a family account whose turn comes after the primary has been refused the sale does not sell': {
    happens: async (play) => {
      refuse(play, 'SELL');
      const end = play.fail(FAMILY, { kind: 'late', on: 'POST', delay: 2000 });
      play.act((page) => page.move(symbolOf(CE), 'Away', HELD * LOT));
      await pass(10_000);
      end();
    },
  },
  'a family account whose turn comes after the primary has been refused the buy does not sell': {
    happens: async (play) => {
      refuse(play, 'BUY');
      const end = play.fail(FAMILY, { kind: 'late', on: 'POST', delay: 2000 });
      play.act((page) => page.move(symbolOf(CE), 'Away', HELD * LOT));
      await pass(10_000);
      end();
    },
    leaves: [{ [CE]: -HELD }, {}],
  },
  'a price action sells the next strike though the ATM strike has come too near to it during its exit': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'xts', multiplier: 1 }],
    settings: { max_strike: 1 },
    happens: async ({ act, moveTo }) => {
      act((page) => page.addPriceAction(10));
      await pass(1000);
      moveTo(24_560);
    },
    leaves: [{ [NEXT]: -HELD }, { [NEXT]: -HELD }],
  },
  'what a price action sells once its exit has filled is not named as not sent while the exit rests through a reload':
    {
      accounts: [{ brokerName: 'xts' }, { brokerName: 'xts', multiplier: 1 }],
      happens: async (play) => {
        const ends = await restPriceAction(play);
        await play.reload();
        await pass(10_000);
        expect(play.standing().join()).not.toContain('not sent');
        for (const end of ends) end();
        await pass(10_000);
        expect(play.standing().join()).not.toContain('not sent');
      },
      leaves: [{ [NEXT]: -HELD }, { [NEXT]: -HELD }],
    },
  'what a price action sells is named as not sent where its exit fills while no page is there': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'xts', multiplier: 1 }],
    happens: async (play) => {
      const [endPrimary, endFamily] = await restPriceAction(play);
      const isBack = play.reload({ gap: 3000 });
      await pass(1000);
      endPrimary!();
      play.moveTo(24_561);
      await isBack;
      await pass(10_000);
      expect([PRIMARY, FAMILY].map((account) => play.names(account, NEXT))).toEqual([true, false]);
      endFamily!();
    },
    leaves: [{}, { [NEXT]: -HELD }],
  },
  'a hedge stays where it is if his own limit has no room for all of it at the new strike': {
    settings: { max_nifty_qty: HELD * LOT },
    holds: [{ [CE]: HELD * LOT, [NEXT]: LOT }],
    happens: async (play) => {
      const hasRead = play.listen();
      play.act((page) => page.move(symbolOf(CE), 'Away', HELD * LOT));
      await pass(5000);
      expect(hasRead('Nothing was moved')).toBe(true);
    },
    leaves: [
      { [CE]: HELD, [NEXT]: 1 },
      { [CE]: HELD, [NEXT]: 1 },
    ],
  },
});
