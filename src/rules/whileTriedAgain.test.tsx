// @vitest-environment jsdom
// What was refused is tried again while the trader moves its level, trades on paper or at the family alone, or
// reconciles. Each has once left an account open in silence, closed what should have stayed, or opened something twice.
import { expect, vi } from 'vitest';
import { prepareDays } from './testing/common/page';
import { pass } from './testing/common/pageLife';
import { LOT, symbolOf } from './testing/scenes/brokers';
import { passLevel, setLevel } from './testing/scenes/levels';
import {
  CE,
  FAMILY,
  fillStopOrder,
  guardAtBroker,
  HELD,
  PRIMARY,
  playMoments,
  refuseLevel,
} from './testing/scenes/moments';
import type { Scene } from './testing/scenes/scene';

await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));

/** Where the primary takes no orders. */
const exitAtFamilyAlone = async (play: Scene) => {
  setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
  await pass(1000);
  passLevel(play, 'stop loss');
  await pass(15_000);
};

prepareDays();
playMoments({
  'a level that he moves while its last try may still fill takes no more than its part from the family': {
    happens: async (play) => {
      const ends = [play.refuse(PRIMARY, [CE], 'rejects'), play.refuse(FAMILY, [CE])];
      setLevel(play, { level: 'MTM limit', option: CE, part: 1 });
      await pass(1000);
      passLevel(play, 'MTM limit');
      await pass(3000);
      const endLate = play.tellLate(PRIMARY, 12_000);
      const tries = play.asked[PRIMARY]!.length;
      await pass(12_000, () => play.asked[PRIMARY]!.length > tries);
      setLevel(play, { level: 'MTM limit', option: CE, part: 0.5 });
      ends[1]!();
      await pass(2000);
      passLevel(play, 'MTM limit', 2);
      await pass(5000);
      endLate();
      ends[0]!();
    },
    leaves: [{ [CE]: -HELD / 2 }, { [CE]: -HELD / 2 }],
  },
  'a level that he moves leaves the family no more where its last try has just been rejected': {
    happens: async (play) => {
      const ends = [PRIMARY, FAMILY].map((account) => play.refuse(account, [CE], 'rejects late'));
      setLevel(play, { level: 'stop loss', option: CE, part: 0.25 });
      await pass(1000);
      passLevel(play, 'stop loss');
      await pass(12_000, () => play.asked[PRIMARY]!.length === 3);
      await pass(500);
      setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
      await pass(2000);
      passLevel(play, 'stop loss', 2);
      await pass(3000);
      for (const end of ends) end();
    },
    leaves: [{ [CE]: -HELD / 2 }, { [CE]: -HELD / 2 }],
  },
  'a stop loss at the broker takes no more from a family account that he has put right himself': {
    settings: { sl_broker: 1 },
    happens: async (play) => {
      await guardAtBroker(play, 0.5);
      const end = play.loseLineFor(PRIMARY);
      await fillStopOrder(play);
      play.closeAtBroker(FAMILY, CE, (HELD / 2) * LOT);
      await pass(10_000);
      end();
      await pass(10_000);
    },
    leaves: [{ [CE]: -HELD / 2 }, { [CE]: -HELD / 2 }],
  },
  'where the family trades alone, the next stop loss closes its share of what the first has left there': {
    settings: { disable_primary: 1, predefined_sl: 10, sl_quantity: '1/2 E' },
    happens: async (play) => {
      setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
      await pass(1000);
      for (const step of [1, 2]) {
        passLevel(play, 'stop loss', step);
        await pass(10_000);
      }
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -1 }],
  },
  'on paper the primary takes orders, also where the family trades alone: no notice denies it': {
    settings: { disable_primary: 1 },
    isPaper: true,
    accounts: [{ brokerName: 'xts' }],
    happens: async (play) => {
      setLevel(play, { level: 'stop loss', option: CE, part: 1 });
      await pass(1000);
      play.failPaperOrders({ kind: 'late', delay: 1500 });
      passLevel(play, 'stop loss');
      await pass(800);
      play.act((page) => page.sell(symbolOf(CE), LOT));
      await pass(10_000);
      expect(play.standing()).toEqual([expect.stringContaining('has been opened anew')]);
      // The warning goes with what it warns of.
      setLevel(play, { level: 'stop loss', option: CE, part: 1 });
      await pass(2000);
      expect(play.standing()).toEqual([]);
    },
    leaves: [{ [CE]: -1 }],
  },
  'on paper, too, a position that he has turned round is not closed by the stop loss of the other side': {
    isPaper: true,
    accounts: [{ brokerName: 'xts' }],
    settings: { predefined_sl: 40 },
    happens: async (play) => {
      await pass(3000);
      play.failPaperOrders({ kind: 'late', delay: 1500 });
      play.act((page) => page.pressKey('buy', symbolOf(CE), 2 * HELD * LOT));
      await pass(5000);
    },
    leaves: [{ [CE]: HELD }],
  },
  'on paper no exit closes more than he holds because sales are refused that had passed for executed': {
    isPaper: true,
    accounts: [{ brokerName: 'xts' }],
    happens: async (play) => {
      const end = play.refuse(PRIMARY, [CE]);
      play.failPaperOrders({ kind: 'late', delay: 1000 });
      play.act((page) => page.sell(symbolOf(CE), LOT));
      await pass(500);
      play.act((page) => page.sell(symbolOf(CE), LOT));
      await pass(200);
      play.act((page) => page.exit(symbolOf(CE), (HELD + 2) * LOT));
      await pass(2000);
      end();
      await pass(10_000);
      expect(play.bought(PRIMARY, CE)).toBe(HELD * LOT);
    },
    leaves: [{}],
  },
  'on paper an exit of everything closes no more than he holds because sales are refused late': {
    isPaper: true,
    accounts: [{ brokerName: 'xts' }],
    happens: async (play) => {
      const end = play.refuse(PRIMARY, [CE]);
      play.failPaperOrders({ kind: 'late', delay: 1000 });
      play.act((page) => page.sell(symbolOf(CE), LOT));
      await pass(500);
      play.act((page) => page.sell(symbolOf(CE), LOT));
      await pass(200);
      play.act((page) => page.exitAll());
      end();
      await pass(10_000);
      expect(play.bought(PRIMARY, CE)).toBe(HELD * LOT);
    },
    leaves: [{}],
  },
  'on paper what he sells anew is not named as left open by an exit of all that was shown': {
    isPaper: true,
    accounts: [{ brokerName: 'xts' }],
    happens: async (play) => {
      play.failPaperOrders({ kind: 'late', delay: 1500 });
      play.act((page) => page.exit(symbolOf(CE), (HELD / 2) * LOT));
      await pass(700);
      play.act((page) => page.exit(symbolOf(CE), (HELD / 2) * LOT));
      await pass(500);
      play.act((page) => page.sell(symbolOf(CE), LOT));
      await pass(15_000);
      expect(play.standing()).toEqual([]);
    },
    leaves: [{ [CE]: -1 }],
  },
  'where the family trades alone, an account that refuses a target closes as soon as it can once another has closed':
    {
      accounts: [
        { brokerName: 'xts' },
        { brokerName: 'Zerodha', multiplier: 1 },
        { brokerName: 'xts', multiplier: 1 },
      ],
      settings: { disable_primary: 1 },
      happens: async (play) => {
        const end = await refuseLevel(play, FAMILY, { level: 'target' });
        play.moveTo(24_500);
        await pass(5000);
        end();
      },
      leaves: [{ [CE]: -HELD }, {}, {}],
    },
  'what an MTM limit closes does not pay for a stop loss that the family has refused, though its answer is late':
    {
      happens: async (play) => {
        const ends = [
          play.refuse(FAMILY, [CE]),
          play.fail(FAMILY, { on: /POST .*regular/, kind: 'late', delay: 4000 }),
        ];
        setLevel(play, { level: 'stop loss', option: CE, part: 0.25 });
        await pass(1000);
        passLevel(play, 'stop loss');
        await pass(700);
        for (const end of ends) end();
        setLevel(play, { level: 'MTM limit', option: CE, part: 0.5 });
        await pass(500);
        passLevel(play, 'MTM limit', 3);
      },
      leaves: [{ [CE]: -2 }, { [CE]: -2 }],
    },
  'a scheduled exit that has closed one option at the family closes the other as well, which was refused': {
    holds: [{ [CE]: -HELD * LOT, 'PE 24500': -HELD * LOT }],
    happens: async (play) => {
      const end = await refuseLevel(play, FAMILY, { level: 'scheduled exit', part: 0.5 });
      end();
    },
    leaves: [
      { [CE]: -2, 'PE 24500': -2 },
      { [CE]: -2, 'PE 24500': -2 },
    ],
  },
  'the family follows an exit by hand that fills late, though its own order has ended and a stop loss has closed its part':
    {
      settings: { open_order_type: 'Market Protection', limit_price: 1 },
      happens: async (play) => {
        setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
        await pass(1000);
        play.beforeNextOrder(PRIMARY, () => play.moveTo(24_515));
        play.act((page) => page.exit(symbolOf(CE), 2 * LOT));
        await pass(8000);
        passLevel(play, 'stop loss');
        await pass(8000);
        const family = play.clients[FAMILY]!;
        for (const { id, status } of family.orders) if (status === 'open') family.cancel(id);
        await pass(8000);
        play.moveTo(24_480);
        await pass(10_000);
      },
    },
  'an automatic reconcile does not open again after a reload what was closed at the family alone': {
    settings: { disable_primary: 1, autoReconcile: 1, reconcileAfter: 5 },
    happens: async (play) => {
      setLevel(play, { level: 'stop loss', option: CE, part: 1 });
      await pass(1000);
      passLevel(play, 'stop loss');
      await pass(10_000);
      await play.reload();
      await pass(60_000);
    },
    leaves: [{ [CE]: -HELD }, {}],
  },
  'a page that is left open over night does not open again what was closed at the family alone': {
    settings: { disable_primary: 1, autoReconcile: 1, reconcileAfter: 5 },
    happens: async (play) => {
      await exitAtFamilyAlone(play);
      play.sleepUntil('2026-08-11T09:20');
      await pass(40_000);
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD / 2 }],
  },
  'the page of the next morning does not open again what was closed at the family alone': {
    settings: { disable_primary: 1, autoReconcile: 1, reconcileAfter: 5 },
    happens: async (play) => {
      await exitAtFamilyAlone(play);
      await play.nextMorning();
      await pass(40_000);
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD / 2 }],
  },
  'an automatic reconcile does not open again what an exit has closed that the primary has refused': {
    settings: { autoReconcile: 1, reconcileAfter: 5 },
    happens: async (play) => {
      const end = play.refuse(PRIMARY, [CE]);
      play.act((page) => page.exit(symbolOf(CE), HELD * LOT));
      await pass(10_000);
      await play.reload();
      await pass(60_000);
      end();
    },
    leaves: [{ [CE]: -HELD }, {}],
  },
  'no notice advises to open again what an exit by hand has closed at the family alone': {
    happens: async (play) => {
      const end = play.refuse(PRIMARY, [CE]);
      play.act((page) => page.exit(symbolOf(CE), HELD * LOT));
      await pass(40_000);
      expect(play.standing().join()).not.toContain('Press "Reconcile"');
      end();
    },
    leaves: [{ [CE]: -HELD }, {}],
  },
  'no notice advises to open again what a stop loss has closed where the family trades alone': {
    settings: { disable_primary: 1 },
    happens: async (play) => {
      setLevel(play, { level: 'stop loss', option: CE, part: 1 });
      await pass(1000);
      passLevel(play, 'stop loss');
      await pass(40_000);
      expect(play.standing().join()).not.toContain('Press "Reconcile"');
    },
    leaves: [{ [CE]: -HELD }, {}],
  },
  'where the family trades alone, he is told that the position of the primary has no stop loss any more': {
    settings: { disable_primary: 1 },
    happens: async (play) => {
      setLevel(play, { level: 'stop loss', option: CE, part: 1 });
      await pass(1000);
      passLevel(play, 'stop loss');
      await pass(10_000);
      expect(play.standing().join()).toContain('has no stop loss now');
      play.closeAtBroker(PRIMARY, CE, HELD * LOT);
      await pass(10_000);
      expect(play.standing().join()).not.toContain('has no stop loss now');
    },
  },
  'a reconcile by hand opens again what an exit by hand has closed at the family alone once he knows that it would':
    {
      happens: async (play) => {
        const end = play.refuse(PRIMARY, [CE]);
        play.act((page) => page.exitAll());
        await pass(8000);
        end();
        play.act((page) => page.reconcile());
        await pass(5000);
        expect(play.holdings()).toEqual([{ [CE]: -HELD * LOT }, {}]);
        expect(play.standing().join()).toContain('Press "Reconcile" again to open it there');
        play.act((page) => page.reconcile());
        await pass(5000);
        expect(play.standing().join()).not.toContain('Reconcile');
      },
      leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
    },
});
