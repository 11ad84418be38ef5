// @vitest-environment jsdom
// Brokers are late or fill a part, exits rest, and he takes back or closes himself what the program is about to close: each
// of these has once left an account open in silence, closed what was to stay, or opened anything twice.
import { expect, vi } from 'vitest';
import { diceFor } from './testing/days/dice';
import { prepareDays } from './testing/days/page';
import { pass } from './testing/days/pageLife';
import { changeReadings } from './testing/days/weather';
import { LOT, symbolOf } from './testing/scenes/brokers';
import { nextLevel, passLevel, setLevel } from './testing/scenes/levels';
import {
  CE,
  FAMILY,
  fillStopOrder,
  guardAtBroker,
  HELD,
  NEXT,
  PRIMARY,
  playMoments,
  refuseLevel,
} from './testing/scenes/moments';
import { type Scene, type Setup, scene } from './testing/scenes/scene';
import { scheduleExit } from './testing/scheduleExit';

await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));

/** The primary has refused a stop loss for one of four lots, and takes what he does then, but rejects it seconds later. */
const rejectLate = async (play: Scene, deed: Parameters<Scene['act']>[0]) => {
  const end = await refuseLevel(play, PRIMARY, { part: 0.25 });
  const endLate = play.refuse(PRIMARY, [CE], 'rejects late');
  end();
  play.act(deed);
  await pass(1000);
  endLate();
  await pass(5000);
};

/** Where the primary takes no orders. */
const exitAtFamilyAlone = async (play: Scene) => {
  setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
  await pass(1000);
  passLevel(play, 'stop loss');
  await pass(15_000);
};

/** The family's broker shows none of that before half a minute has passed. */
const sellAnew = async (play: Scene, lots: number) => {
  play.closeAtBroker(FAMILY, CE, lots * LOT);
  await pass(3000);
  play.act((page) => page.sell(symbolOf(CE), lots * LOT));
  await pass(7000);
  play.act((page) => page.safeExit(2));
  await pass(1000);
  expect(play.holdings()[FAMILY]).toEqual({});
  await pass(60_000);
  expect(play.standing()).toEqual([]);
};

/**
 * He has closed a half himself, the primary refuses a stop loss for a half of the rest, and the page stays open over night.
 * The positions of the new day come before the market opens.
 */
const oweOverNight = async (play: Scene) => {
  play.act((page) => page.exit(symbolOf(CE), (HELD / 2) * LOT));
  await pass(60_000);
  const end = await refuseLevel(play, PRIMARY, { level: 'spot level', part: 0.5 });
  play.sleepUntil('2026-08-11T08:50');
  play.loseLine(PRIMARY);
  await pass(10_000);
  return () => {
    play.sleepUntil('2026-08-11T09:16');
    end();
  };
};

/** He has sold as much again and closed that, and the page stays open over night. */
const tradeDayBefore = async (play: Scene) => {
  play.act((page) => page.sell(symbolOf(CE), HELD * LOT));
  await pass(3000);
  play.act((page) => page.exit(symbolOf(CE), HELD * LOT));
  await pass(60_000);
  play.sleepUntil('2026-08-11T09:20');
  await pass(10_000);
};

/** What he has closed by then has brought more than the MTM may still lose. */
const limitMtm = async (play: Scene) => {
  play.moveTo(24_300);
  await pass(3000);
  setLevel(play, { level: 'MTM limit', option: CE, part: 1 });
  await pass(1000);
};

const listsOnlyHeld: Partial<Setup> = {
  holds: [{ [CE]: -HELD * LOT, [NEXT]: -LOT }],
  habit: { name: 'list only what is held', dice: diceFor('habits', 1) },
};

/**
 * The family has closed its half by a stop loss that the primary refuses. He exits five of eight lots on the next page, whose
 * positions of the family come so late, in milliseconds.
 */
const exitUnseen = async (play: Scene, delay: number) => {
  const end = await refuseLevel(play, PRIMARY, { part: 0.5 });
  play.fail(FAMILY, { kind: 'late', on: /positions/, delay });
  await play.reload({ isCrash: true });
  end();
  play.act((page) => page.exit(symbolOf(CE), 5 * LOT));
  await pass(15_000);
};

prepareDays();
playMoments({
  'after an exit of everything no price rule sells anew, also where its own exit has waited for a late entry':
    {
      accounts: [{ brokerName: 'xts' }, { brokerName: 'xts', multiplier: 1 }],
      holds: [{}],
      happens: async (play) => {
        const end = play.rest(FAMILY);
        play.act((page) => page.sell(symbolOf(CE), HELD * LOT));
        await pass(1500);
        play.act((page) => page.addPriceAction(10));
        play.moveTo(24_560);
        await pass(1500);
        play.act((page) => page.exitAll());
        await pass(1500);
        end();
        await pass(10_000);
      },
    },
  'where a broker lists a closed position no more, what it has brought counts in the MTM all day, also on the next page':
    {
      ...listsOnlyHeld,
      accounts: [{ brokerName: 'Zerodha' }, { brokerName: 'xts', multiplier: 1 }],
      happens: async (play) => {
        await limitMtm(play);
        play.act((page) => page.exit(symbolOf(CE), HELD * LOT));
        await pass(70_000);
        await play.reload();
        await pass(10_000);
      },
      leaves: [{ [NEXT]: -1 }, { [NEXT]: -1 }],
    },
  'so it does where no event tells of fills, and a part of that was carried in': {
    ...listsOnlyHeld,
    isCarried: true,
    accounts: [{ brokerName: 'Upstox' }, { brokerName: 'Upstox', multiplier: 1 }],
    happens: async (play) => {
      await limitMtm(play);
      for (const units of [-LOT, (HELD + 1) * LOT]) {
        for (const account of [PRIMARY, FAMILY]) play.trade(account, CE, units);
        await pass(50);
      }
      await pass(70_000);
    },
    leaves: [{ [NEXT]: -1 }, { [NEXT]: -1 }],
  },
  'nor does it leave the MTM while such a broker does not list yet what he has sold since': {
    accounts: [{ brokerName: 'Zerodha' }, { brokerName: 'xts', multiplier: 1 }],
    happens: async (play) => {
      for (const client of play.clients)
        changeReadings(client, (rowsBefore) =>
          rowsBefore(4000).filter(({ netQuantity }) => netQuantity !== 0),
        );
      play.moveTo(24_300);
      await pass(3000);
      play.act((page) => page.exitAll());
      await pass(70_000);
      play.act((page) => page.sell(symbolOf(NEXT), LOT));
      await pass(200);
      setLevel(play, { level: 'MTM limit', option: NEXT, part: 1 });
      for (const spot of [24_302, 24_304, 24_303, 24_301]) {
        await pass(1000);
        play.moveTo(spot);
      }
    },
    leaves: [{ [NEXT]: -1 }, { [NEXT]: -1 }],
  },
  'where the family copies fills, what it has closed itself is not closed once more by a copy that comes late':
    {
      accounts: [
        { brokerName: 'xts', isDirectCopy: 1 },
        { brokerName: 'Zerodha', multiplier: 1 },
      ],
      happens: async (play) => {
        setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
        const end = play.tellLate(PRIMARY, 2500);
        await pass(1000);
        passLevel(play, 'stop loss');
        await pass(10_000);
        end();
      },
      leaves: [{ [CE]: -HELD / 2 }, { [CE]: -HELD / 2 }],
    },
  'nor where the primary has refused its exit first': {
    accounts: [
      { brokerName: 'xts', isDirectCopy: 1 },
      { brokerName: 'Zerodha', multiplier: 1 },
    ],
    happens: async (play) => {
      const ends = [play.refuse(PRIMARY, [CE]), play.tellLate(PRIMARY, 4500)];
      setLevel(play, { level: 'stop loss', option: CE, part: 0.25 });
      await pass(1000);
      passLevel(play, 'stop loss');
      await pass(1500);
      ends[0]!();
      await pass(15_000);
      ends[1]!();
    },
    leaves: [{ [CE]: -3 }, { [CE]: -3 }],
  },
  'what he closes himself beside a refused stop loss is sent again whole where it is rejected late': {
    accounts: [{ brokerName: 'xts' }],
    happens: (play) => rejectLate(play, (page) => page.exit(symbolOf(CE), 3 * LOT)),
    leaves: [{ [CE]: -1 }],
  },
  'so is what he moves to another strike': {
    accounts: [{ brokerName: 'xts' }],
    happens: (play) => rejectLate(play, (page) => page.move(symbolOf(CE), 'Away', 3 * LOT)),
    leaves: [{ [CE]: -1, [NEXT]: -3 }],
  },
  'of two exits that are cut short the parts that have filled count, though the positions lack them': {
    accounts: [{ brokerName: 'Upstox' }, { brokerName: 'Zerodha', multiplier: 1 }],
    holds: [{ [CE]: -2 * HELD * LOT }],
    lags: [30_000, 0],
    happens: async (play) => {
      const end = play.refuse(PRIMARY, [CE], 'cuts short');
      setLevel(play, { level: 'MTM limit', option: CE, part: 0.5 });
      await pass(1000);
      passLevel(play, 'MTM limit');
      await pass(500);
      play.act((page) => page.exit(symbolOf(CE), 2 * LOT));
      await pass(300);
      end();
      await pass(40_000);
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
  'so they do for the next page, and the rest does not wait for the positions': {
    accounts: [{ brokerName: 'Upstox' }, { brokerName: 'Zerodha', multiplier: 1 }],
    lags: [40_000, 0],
    happens: async (play) => {
      const end = play.refuse(PRIMARY, [CE], 'cuts short');
      setLevel(play, { level: 'stop loss', option: CE, part: 1 });
      await pass(1000);
      passLevel(play, 'stop loss');
      await pass(700);
      end();
      await play.reload();
      await pass(10_000);
      expect(play.holdings()).toEqual([{}, {}]);
      expect(play.standing()).toEqual([]);
      await pass(40_000);
    },
  },
  'the next page does not say that a sale has not filled because the positions lack it': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'Upstox', multiplier: 1 }],
    lags: [0, 40_000],
    happens: async (play) => {
      play.act((page) => page.sell(symbolOf(CE), 2 * LOT));
      await pass(3000);
      await play.reload({ isCrash: true });
      await pass(20_000);
      expect(play.standing()).toEqual([]);
    },
    leaves: [{ [CE]: -HELD - 2 }, { [CE]: -HELD - 2 }],
  },
  'it does where the broker has cancelled it meanwhile': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'Upstox', multiplier: 1 }],
    happens: async (play) => {
      play.rest(FAMILY);
      play.act((page) => page.sell(symbolOf(CE), 2 * LOT));
      await pass(3000);
      const isBack = play.reload({ isCrash: true });
      const family = play.clients[FAMILY]!;
      for (const { id, status } of family.orders) if (status === 'open') family.cancel(id);
      await isBack;
      await pass(20_000);
      expect(play.names(FAMILY, CE)).toBe(true);
    },
    leaves: [{ [CE]: -HELD - 2 }, { [CE]: -HELD }],
  },
  'what automatic reconciling has put right does not pass for refused when it is due again': {
    settings: { autoReconcile: 1, reconcileAfter: 5 },
    happens: async (play) => {
      for (const time of [8000, 10_000]) {
        play.trade(FAMILY, CE, LOT);
        await pass(time);
      }
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
  'a target that has begun to close is carried out whole, though the page goes and its price goes back': {
    happens: async (play) => {
      const ends = [play.refuse(PRIMARY, [CE], 'cuts short')];
      setLevel(play, { level: 'target', option: CE, part: 1 });
      await pass(1000);
      passLevel(play, 'target');
      await pass(1000);
      ends.push(play.refuse(PRIMARY, [CE]));
      await play.reload();
      play.moveTo(24_500);
      await pass(3000);
      for (const end of ends) end();
    },
  },
  'what he closes himself does not pay what has filled already of an exit that is cut short': {
    accounts: [{ brokerName: 'Kambala' }, { brokerName: 'Zerodha', multiplier: 1 }],
    holds: [{ [CE]: -2 * HELD * LOT }],
    lags: [30_000, 0],
    happens: async (play) => {
      play.refuse(PRIMARY, [CE], 'cuts short');
      setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
      await pass(1000);
      passLevel(play, 'stop loss');
      await pass(15_000, () => play.asked[PRIMARY]!.length === 3);
      // The order has ended, and the positions do not show yet what it has filled.
      await pass(300);
      play.act((page) => page.exit(symbolOf(CE), 2 * LOT));
      await pass(5000);
      expect(play.names(PRIMARY, CE)).toBe(true);
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -3 }],
  },
  'what his own exit leaves open stays named, also by the next page, though the positions catch up only then':
    {
      accounts: [{ brokerName: 'Kambala' }, { brokerName: 'Zerodha', multiplier: 1 }],
      lags: [30_000, 0],
      happens: async (play) => {
        play.refuse(PRIMARY, [CE], 'cuts short');
        play.act((page) => page.exit(symbolOf(CE), 2 * LOT));
        await pass(3000);
        expect(play.names(PRIMARY, CE)).toBe(true);
        await play.reload({ isCrash: true });
        await pass(40_000);
        expect(play.names(PRIMARY, CE)).toBe(true);
      },
      leaves: [{ [CE]: -3 }, { [CE]: -2 }],
    },
  'of an exit that comes after one that is cut short, what has paid the first is not its own part': {
    holds: [{ [CE]: -2 * HELD * LOT }],
    settings: nextLevel('target', 0.5),
    happens: async (play) => {
      const end = play.refuse(FAMILY, [CE], 'cuts short');
      setLevel(play, { level: 'target', option: CE, part: 0.5 });
      await pass(1000);
      passLevel(play, 'target');
      await pass(5500);
      passLevel(play, 'target', 2);
      await pass(10_000);
      end();
    },
    leaves: [{ [CE]: -2 }, { [CE]: -2 }],
  },
  'a stop loss that fills lot by lot does not close what a target was to, nor does the next page': {
    holds: [{ [CE]: -2 * HELD * LOT }],
    happens: async (play) => {
      const ends = [PRIMARY, FAMILY].map((account) => play.refuse(account, [CE]));
      setLevel(play, { level: 'target', option: CE, part: 0.25 });
      setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
      await pass(1000);
      passLevel(play, 'target');
      await pass(4000);
      const endsShort = [PRIMARY, FAMILY].map((account) => play.refuse(account, [CE], 'cuts short'));
      passLevel(play, 'stop loss');
      for (const end of ends) end();
      await pass(4000);
      await play.reload();
      for (const end of endsShort) end();
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
  'a family account pays what it owes, though its broker lists no positions at first to the next page': {
    happens: async (play) => {
      const end = await refuseLevel(play, FAMILY);
      const isBack = play.reload();
      vi.spyOn(play.clients[FAMILY]!, 'readPositions').mockReturnValueOnce([]);
      await isBack;
      end();
    },
  },
  'so it does where they were carried in, and the broker lists none for longer': {
    isCarried: true,
    happens: async (play) => {
      const end = await refuseLevel(play, FAMILY);
      const isBack = play.reload();
      const list = vi.spyOn(play.clients[FAMILY]!, 'readPositions').mockReturnValue([]);
      await isBack;
      await pass(8000);
      list.mockRestore();
      end();
    },
  },
  'the next page closes no more of an exit that was cut short where the order book does not say what has filled':
    {
      accounts: [{ brokerName: 'xts' }, { brokerName: 'Greek', multiplier: 1 }],
      lags: [0, 25_000],
      happens: async (play) => {
        const end = play.refuse(FAMILY, [CE], 'cuts short');
        setLevel(play, { level: 'stop loss', option: CE, part: 1 });
        await pass(1000);
        passLevel(play, 'stop loss');
        await pass(3300);
        await play.reload();
        end();
        await pass(40_000);
      },
    },
  'what the primary owes over night is no more in the morning': {
    happens: async (play) => (await oweOverNight(play))(),
    leaves: [{ [CE]: -1 }, { [CE]: -1 }],
  },
  'nor is it less for the next page': {
    happens: async (play) => {
      const openMarket = await oweOverNight(play);
      await play.reload();
      openMarket();
    },
    leaves: [{ [CE]: -1 }, { [CE]: -1 }],
  },
  'the family closes with him at his broker, though the primary has refused a stop loss for a part': {
    accounts: [{ brokerName: 'Kambala' }, { brokerName: 'Zerodha', multiplier: 1 }],
    happens: async (play) => {
      const end = await refuseLevel(play, PRIMARY, { level: 'spot level', part: 0.5 });
      play.closeAtBroker(PRIMARY, CE, HELD * LOT);
      await pass(10_000);
      end();
    },
  },
  'what he has closed at his broker is not closed once more where the positions lack it for long': {
    accounts: [{ brokerName: 'Upstox' }, { brokerName: 'Zerodha', multiplier: 1 }],
    lags: [40_000, 0],
    happens: async (play) => {
      play.closeAtBroker(PRIMARY, CE, (HELD / 2) * LOT);
      await pass(12_000);
      play.act((page) => page.exitAll());
      await pass(1000);
      expect(play.holdings()).toEqual([{}, {}]);
      await pass(40_000);
    },
  },
  'nor by a safe exit': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'Upstox', multiplier: 1 }],
    lags: [0, 40_000],
    happens: async (play) => {
      play.closeAtBroker(FAMILY, CE, (HELD / 2) * LOT);
      await pass(12_000);
      play.act((page) => page.safeExit(2));
      await pass(40_000);
    },
    leaves: [{ [CE]: -HELD }, {}],
  },
  'which closes as well what he has sold since, and ends when the positions show it': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'Upstox', multiplier: 1 }],
    lags: [0, 40_000],
    happens: (play) => sellAnew(play, HELD),
    leaves: [{ [CE]: -2 * HELD }, {}],
  },
  'though he has closed and sold only a part': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'Upstox', multiplier: 1 }],
    lags: [0, 40_000],
    happens: (play) => sellAnew(play, HELD / 2),
    leaves: [{ [CE]: -1.5 * HELD }, {}],
  },
  'or an option that is not listed yet': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'Upstox', multiplier: 1 }],
    lags: [0, 40_000],
    happens: async (play) => {
      play.act((page) => page.sell(symbolOf(NEXT), HELD * LOT));
      await pass(8000);
      play.act((page) => page.safeExit(2));
      await pass(1000);
      expect(play.holdings()[FAMILY]).toEqual({});
    },
    leaves: [{ [CE]: -HELD, [NEXT]: -HELD }, {}],
  },
  'what he has sold can be closed for as long': {
    accounts: [{ brokerName: 'Upstox' }, { brokerName: 'Upstox', multiplier: 1 }],
    lags: [40_000, 40_000],
    happens: async (play) => {
      play.act((page) => page.sell(symbolOf(CE), 2 * LOT));
      await pass(12_000);
      play.act((page) => page.exitAll());
      await pass(1000);
      expect(play.holdings()).toEqual([{}, {}]);
      await pass(40_000);
    },
  },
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
  'nor does it leave the family more, where its last try has just been rejected': {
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
  'it takes no more from a family account that he has put right himself': {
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
    },
    leaves: [{ [CE]: -1 }],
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
  'nor does an exit of everything: what is refused then is not sold again': {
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
  'an automatic reconcile does not open it again after a reload either': {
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
  'nor the next morning, where the page was left open': {
    settings: { disable_primary: 1, autoReconcile: 1, reconcileAfter: 5 },
    happens: async (play) => {
      await exitAtFamilyAlone(play);
      play.sleepUntil('2026-08-11T09:20');
      await pass(40_000);
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD / 2 }],
  },
  'nor where it was closed over night': {
    settings: { disable_primary: 1, autoReconcile: 1, reconcileAfter: 5 },
    happens: async (play) => {
      await exitAtFamilyAlone(play);
      await play.nextMorning();
      await pass(40_000);
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD / 2 }],
  },
  'nor what an exit by hand has closed there, which the primary has refused': {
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
  'nor what a stop loss has closed where the family trades alone': {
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
  "nothing watches the primary's own position then, and that is told until it is closed": {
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
  'a scheduled exit that is refused until the close does not go out the next morning': {
    happens: async (play) => {
      const end = play.refuse(PRIMARY, [CE]);
      play.act(() => scheduleExit(50, 3));
      await pass(10_000);
      play.sleepUntil('2026-08-11T09:20');
      end();
      await pass(30_000);
      expect(play.standing().join()).toContain('ended with their day: 50%');
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD / 2 }],
  },
  'nor does one whose time the machine has slept through': {
    happens: async (play) => {
      play.act(() => scheduleExit(50, 1800));
      play.sleepUntil('2026-08-11T09:20');
      await pass(30_000);
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
  'a stop loss for a half that the first price of the morning passes closes no more than that': {
    happens: async (play) => {
      play.act((page) => page.exit(symbolOf(CE), (HELD / 2) * LOT));
      await pass(15_000);
      setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
      await pass(3000);
      play.sleepUntil('2026-08-11T09:20');
      passLevel(play, 'stop loss');
      await pass(10_000);
    },
    leaves: [{ [CE]: -HELD / 4 }, { [CE]: -HELD / 4 }],
  },
  'where the page was left open over night, no trade of the day before passes for the payment of an exit': {
    accounts: [{ brokerName: 'xts' }],
    weather: 'slow',
    happens: async (play) => {
      await tradeDayBefore(play);
      const end = play.refuse(PRIMARY, [CE], 'cuts short');
      setLevel(play, { level: 'stop loss', option: CE, part: 1 });
      await pass(1000);
      passLevel(play, 'stop loss');
      await pass(15_000);
      end();
    },
    leaves: [{}],
  },
  'nor is an exit sent once more because the positions lack what it has closed': {
    accounts: [{ brokerName: 'xts' }],
    lags: [30_000],
    happens: async (play) => {
      await tradeDayBefore(play);
      play.act((page) => page.exit(symbolOf(CE), LOT));
      await pass(40_000);
      play.act((page) => page.exit(symbolOf(CE), LOT));
      await pass(15_000);
      play.act((page) => page.exitAll());
    },
    leaves: [{}],
  },
  'an exit that comes before the positions of small accounts leaves none of it there, and opens none': {
    accounts: [
      { brokerName: 'Zerodha' },
      { brokerName: 'xts', multiplier: 0.5 },
      { brokerName: 'xts', multiplier: 0.25 },
      { brokerName: 'xts', multiplier: 0.25 },
    ],
    holds: [{ [CE]: -3 * LOT }, { [CE]: -2 * LOT }, { [CE]: -LOT }, {}],
    happens: async (play) => {
      play.fail(FAMILY, { kind: 'late', on: /positions/, delay: 5000 });
      await play.reload();
      play.act((page) => page.exit(symbolOf(CE), 3 * LOT));
      await pass(15_000);
    },
    leaves: [{}, {}, {}, {}],
  },
  'nor does it close there once more what a stop loss has closed that the primary has refused': {
    accounts: [{ brokerName: 'Kambala' }, { brokerName: 'Zerodha', multiplier: 1 }],
    holds: [{ [CE]: -2 * HELD * LOT }],
    happens: (play) => exitUnseen(play, 500),
    leaves: [{ [CE]: -3 }, { [CE]: -3 }],
  },
  'nor where they come when it has waited long enough': {
    accounts: [{ brokerName: 'Kambala' }, { brokerName: 'Zerodha', multiplier: 1 }],
    holds: [{ [CE]: -2 * HELD * LOT }],
    happens: (play) => exitUnseen(play, 5000),
    leaves: [{ [CE]: -3 }, { [CE]: -3 }],
  },
  'but where the family has refused that as well, its exit does not wait for them': {
    accounts: [{ brokerName: 'Kambala' }, { brokerName: 'Zerodha', multiplier: 1 }],
    holds: [{ [CE]: -2 * HELD * LOT }],
    happens: async (play) => {
      const ends = [play.refuse(FAMILY, [CE]), await refuseLevel(play, PRIMARY, { part: 0.5 })];
      play.fail(FAMILY, { kind: 'late', on: /positions/, delay: 60_000 });
      await play.reload({ isCrash: true });
      for (const end of ends) end();
      play.act((page) => page.exit(symbolOf(CE), 5 * LOT));
      await pass(5000);
      expect(play.holdings()).toEqual([{ [CE]: -3 * LOT }, { [CE]: -3 * LOT }]);
    },
    leaves: [{ [CE]: -3 }, { [CE]: -3 }],
  },
  'where they lack then what the last page has closed, the next exit neither waits for that nor closes more':
    {
      accounts: [{ brokerName: 'Kambala' }, { brokerName: 'Zerodha', multiplier: 1 }],
      holds: [{ [CE]: -2 * HELD * LOT }],
      lags: [0, 30_000],
      happens: async (play) => {
        play.act((page) => page.exit(symbolOf(CE), HELD * LOT));
        await pass(3000);
        play.fail(FAMILY, { kind: 'late', on: /positions/, delay: 500 });
        await play.reload({ isCrash: true });
        play.act((page) => page.exit(symbolOf(CE), 2 * LOT));
        await pass(2000);
        play.act((page) => page.exit(symbolOf(CE), LOT));
        await pass(3000);
        expect(play.holdings()).toEqual([{ [CE]: -LOT }, { [CE]: -LOT }]);
        await pass(40_000);
      },
      leaves: [{ [CE]: -1 }, { [CE]: -1 }],
    },
  'nor does an exit before the last page pass for the payment of one that is refused then': {
    accounts: [{ brokerName: 'Zerodha' }, { brokerName: 'xts', multiplier: 1 }],
    lags: [0, 22_000],
    happens: async (play) => {
      play.act((page) => page.exit(symbolOf(CE), 2 * LOT));
      await pass(9000);
      play.fail(FAMILY, { kind: 'late', on: /positions/, delay: 500 });
      await play.reload();
      const end = play.refuse(FAMILY, [CE]);
      play.act((page) => page.exit(symbolOf(CE), LOT));
      await pass(1500);
      end();
      await pass(30_000);
    },
    leaves: [{ [CE]: -1 }, { [CE]: -1 }],
  },
});

const familyAlone: Setup = {
  accounts: [{ brokerName: 'xts' }, { brokerName: 'Zerodha', multiplier: 1 }],
  holds: [{ [CE]: -HELD * LOT }],
  settings: { disable_primary: 1, open_order_type: 'Market Protection', limit_price: 1, retryOrder: 0 },
};
const exitTwo = ({ act }: Scene) => act((page) => page.exit(symbolOf(CE), 2 * LOT));
/** The market leaves the limit of the family's next order. */
const restNext = async ({ beforeNextOrder, moveTo, clients }: Scene) => {
  const { orders } = clients[FAMILY]!;
  beforeNextOrder(FAMILY, () => moveTo(24_515));
  await pass(10_000, () => orders.at(-1)?.status === 'open');
  return orders.at(-1)!.id;
};

scene(
  'an exit by hand that its broker rejects without a word is tried again where the family trades alone',
  familyAlone,
  async (play) => {
    exitTwo(play);
    play.clients[FAMILY]!.reject(await restNext(play), '');
    await pass(15_000);
    expect(play.holdings()[FAMILY]).toEqual({ [CE]: -2 * LOT });
  },
);

scene('he can take it back at once, whatever his broker says of that', familyAlone, async (play) => {
  const client = play.clients[FAMILY]!;
  const { cancel } = client;
  client.cancel = (id) => cancel.call(client, id, 'Cancelled by user');
  exitTwo(play);
  const id = await restNext(play);
  play.act((page) => page.cancel(2, id));
  await pass(15_000);
  expect(play.holdings()[FAMILY]).toEqual({ [CE]: -HELD * LOT });
});

scene('he can take back what was refused at first', familyAlone, async (play) => {
  const end = play.refuse(FAMILY, [CE]);
  exitTwo(play);
  await pass(1000);
  end();
  const id = await restNext(play);
  await pass(6000);
  play.act((page) => page.cancel(2, id));
  await pass(15_000);
  expect(play.holdings()[FAMILY]).toEqual({ [CE]: -HELD * LOT });
});

scene(
  'what he sells anew after a reload is closed by his next exit at once, though no page has heard of the last one',
  {
    accounts: [{ brokerName: 'Upstox' }, { brokerName: 'Zerodha', multiplier: 1 }],
    holds: [{ [CE]: -HELD * LOT }],
    lags: [8000, 8000],
    faults: [{ kind: 'late', on: 'POST', delay: 300 }],
  },
  async (play) => {
    for (const account of play.clients.keys()) play.tellLate(account, 400);
    play.act((page) => page.exit(symbolOf(CE), HELD * LOT));
    await pass(200);
    await play.reload();
    await pass(1000);
    play.act((page) => page.sell(symbolOf(CE), HELD * LOT));
    await pass(300);
    play.act((page) => page.exit(symbolOf(CE), HELD * LOT));
    await pass(3000);
    expect(play.holdings()).toEqual([{}, {}]);
    await pass(12_000);
    expect(play.holdings()).toEqual([{}, {}]);
  },
);
