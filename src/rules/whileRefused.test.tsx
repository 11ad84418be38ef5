// @vitest-environment jsdom
// A broker refuses an exit, lets it rest or fills it unheard, and something else happens meanwhile: each of these has once
// left an account open in silence, closed what was to stay, or opened anything twice.
import { expect, vi } from 'vitest';
import { prepareDays } from './testing/days/page';
import { pass } from './testing/days/pageLife';
import { LOT, symbolOf } from './testing/scenes/brokers';
import { type LevelPart, passLevel, setLevel } from './testing/scenes/levels';
import type { LevelKind } from './testing/scenes/program';
import { type Scene, type Setup, scene } from './testing/scenes/scene';
import { scheduleExit } from './testing/scheduleExit';

await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));

const [CE, NEXT] = ['CE 24500', 'CE 24550'];
const HELD = 4;
const [PRIMARY, FAMILY] = [0, 1];
type Lots = Record<string, number>;

/** The market passes a level whose exit this account refuses, and the other carries it out. Answers what ends that. */
const refuseLevel = async (
  play: Scene,
  account: number,
  { level = 'stop loss' as LevelKind, part = 1 as LevelPart } = {},
) => {
  const end = play.refuse(account, [CE]);
  setLevel(play, { level, option: CE, part });
  await pass(1000);
  passLevel(play, level);
  await pass(4000);
  return end;
};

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

/** His exit of a half waits at each account that takes it: the market has left its limit. */
const restExit = async (play: Scene) => {
  const ends = [PRIMARY, FAMILY].map(play.rest);
  await pass(1000);
  play.act((page) => page.exit(symbolOf(CE), (HELD / 2) * LOT));
  await pass(1000);
  play.moveTo(24_515);
  for (const end of ends) end();
};

/** In the order books, at the family first. */
const takeBackExit = async (play: Scene, reason?: string) => {
  for (const client of play.clients.toReversed()) {
    for (const { id, status } of client.orders) if (status === 'open') client.cancel(id, reason);
    await pass(5000);
  }
  await pass(10_000);
};

/** Where the primary takes no orders. */
const exitAtFamilyAlone = async (play: Scene) => {
  setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
  await pass(1000);
  passLevel(play, 'stop loss');
  await pass(15_000);
};

/** By then the stop order stands at the broker. */
const guardAtBroker = async (play: Scene, part: 0.5 | 1) => {
  setLevel(play, { level: 'stop loss', option: CE, part });
  await pass(6000);
};

/** The broker's order is limited to its stop, and fills when the price comes back to it. */
const fillStopOrder = async ({ moveTo }: Scene) => {
  moveTo(24_560);
  await pass(400);
  moveTo(24_500);
  await pass(400);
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

interface Moment extends Partial<Setup> {
  happens(play: Scene): Promise<unknown>;
  /** The lots of each account in the end; flat where it says nothing. */
  leaves?: readonly [primary: Lots, ...family: Lots[]];
}
const moments: Record<string, Moment> = {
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
  'who cancels his own exit in the order books keeps the position, at whichever account he begins': {
    settings: { open_order_type: 'Market Protection', limit_price: 1 },
    happens: async (play) => {
      await restExit(play);
      await pass(8000);
      await takeBackExit(play, 'Cancelled by user');
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
  'nor does he lose it who does so at once': {
    settings: { open_order_type: 'Market Protection', limit_price: 1 },
    happens: async (play) => {
      await restExit(play);
      await pass(3000);
      await takeBackExit(play, 'Cancelled by user');
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
  'but what the broker cancels at once is sent again, though the primary’s rests': {
    settings: { open_order_type: 'Market Protection', limit_price: 1 },
    happens: async (play) => {
      const end = play.refuse(FAMILY, [CE], 'cancels');
      await restExit(play);
      await pass(8000);
      end();
      await pass(10_000);
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD / 2 }],
  },
  'a stop loss for a part closes no more beside an exit that he takes back, though positions lack what it has closed':
    {
      settings: { open_order_type: 'Market Protection', limit_price: 1 },
      lags: [0, 30_000],
      happens: async (play) => {
        setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
        await restExit(play);
        await pass(5000);
        const end = play.fail(FAMILY, { kind: 'slow', on: /POST .*orders/, delay: 4000 });
        passLevel(play, 'stop loss');
        await pass(1000);
        await play.reload({ isCrash: true });
        end();
        await takeBackExit(play);
      },
      leaves: [{ [CE]: -HELD / 2 }, { [CE]: -HELD / 2 }],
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
  'a stop loss that rests at all accounts is sent again where its order is cancelled': {
    settings: { open_order_type: 'Market Protection', limit_price: 1 },
    happens: async (play) => {
      setLevel(play, { level: 'stop loss', option: CE, part: 1 });
      await pass(1000);
      play.beforeNextOrder(PRIMARY, () => play.moveTo(24_615));
      passLevel(play, 'stop loss');
      await pass(8000);
      const family = play.clients[FAMILY]!;
      for (const { id, status } of family.orders) if (status === 'open') family.cancel(id);
      await pass(10_000);
      expect(play.holdings()).toEqual([{ [CE]: -HELD * LOT }, {}]);
      play.moveTo(24_590);
    },
  },
  'where the family trades alone, a target that has closed a part closes the rest as well': {
    settings: { disable_primary: 1 },
    happens: async (play) => {
      const end = play.refuse(FAMILY, [CE], 'cuts short');
      setLevel(play, { level: 'target', option: CE, part: 1 });
      await pass(1000);
      passLevel(play, 'target');
      await pass(500);
      play.moveTo(24_500);
      await pass(5000);
      end();
    },
    leaves: [{ [CE]: -HELD }, {}],
  },
  'the family follows what he closes beside a stop loss that was refused once and rests': {
    happens: async (play) => {
      const end = await refuseLevel(play, PRIMARY, { part: 0.5 });
      const endRest = play.rest(PRIMARY);
      end();
      await pass(10_000);
      play.act((page) => page.exit(symbolOf(CE), LOT));
      await pass(10_000);
      endRest();
    },
    leaves: [{ [CE]: -1 }, { [CE]: -1 }],
  },
  'where it was to move to another strike, he hears that nothing has been opened there': {
    settings: { sl_broker: 1 },
    happens: async (play) => {
      setLevel(play, { level: 'stop loss', option: CE, part: 'Away' });
      await pass(6000);
      const isBack = play.reload();
      await pass(300);
      await fillStopOrder(play);
      await isBack;
      await pass(10_000);
      expect(play.standing().join()).toContain('has not been opened');
    },
  },
  'where the primary keeps a position after all, as the target is not reached any more, the family can be brought back in line':
    {
      happens: async (play) => {
        const end = await refuseLevel(play, PRIMARY, { level: 'target' });
        play.moveTo(24_500);
        end();
        await pass(40_000);
        expect(play.standing().filter((text) => text.includes('mismatch'))).toHaveLength(1);
        play.act((page) => page.reconcile());
      },
      leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
    },
  'a family account that is back in line closes with the primary when the target is reached after all': {
    happens: async (play) => {
      const end = await refuseLevel(play, PRIMARY, { level: 'target', part: 0.5 });
      play.moveTo(24_500);
      end();
      await pass(10_000);
      play.act((page) => page.reconcile());
      await pass(5000);
      expect(play.holdings()).toEqual([{ [CE]: -HELD * LOT }, { [CE]: -HELD * LOT }]);
      await play.reload();
      passLevel(play, 'target');
    },
    leaves: [{ [CE]: -HELD / 2 }, { [CE]: -HELD / 2 }],
  },
  'he can take back an exit by hand that rests, though a stop loss has closed its own part since': {
    settings: { open_order_type: 'Market Protection', limit_price: 1 },
    happens: async (play) => {
      setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
      await pass(1000);
      // The market runs away from its limit.
      play.beforeNextOrder(PRIMARY, () => play.moveTo(24_515));
      play.act((page) => page.exit(symbolOf(CE), 2 * LOT));
      await pass(8000);
      passLevel(play, 'stop loss');
      await pass(8000);
      for (const client of play.clients)
        for (const { id, status } of client.orders) if (status === 'open') client.cancel(id);
      await pass(30_000);
    },
    leaves: [{ [CE]: -2 }, { [CE]: -2 }],
  },
  'he can take it back where the family trades alone': {
    settings: { disable_primary: 1, open_order_type: 'Market Protection', limit_price: 1 },
    happens: async (play) => {
      play.beforeNextOrder(FAMILY, () => play.moveTo(24_515));
      play.act((page) => page.exit(symbolOf(CE), 2 * LOT));
      await pass(8000);
      play.cancelOrders(FAMILY, CE);
      await pass(15_000);
      expect(play.clients[FAMILY]!.orders.filter(({ status }) => status === 'open')).toEqual([]);
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
  'he can take it back though the answers are late': {
    settings: { open_order_type: 'Market Protection', limit_price: 1 },
    happens: async (play) => {
      setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
      await pass(1000);
      for (const account of [PRIMARY, FAMILY])
        play.fail(account, { on: /POST .*(orders|regular)/, kind: 'late', delay: 6000 });
      play.beforeNextOrder(PRIMARY, () => play.moveTo(24_515));
      play.act((page) => page.exit(symbolOf(CE), 2 * LOT));
      await pass(3000);
      passLevel(play, 'stop loss');
      await pass(3000);
      for (const account of [PRIMARY, FAMILY]) {
        play.cancelOrders(account, CE);
        await pass(5000);
      }
      await pass(20_000);
    },
    leaves: [{ [CE]: -2 }, { [CE]: -2 }],
  },
  'he can take it back at the family first, which has refused the stop loss': {
    settings: { open_order_type: 'Market Protection', limit_price: 1 },
    happens: async (play) => {
      setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
      await pass(1000);
      play.beforeNextOrder(PRIMARY, () => play.moveTo(24_515));
      play.act((page) => page.exit(symbolOf(CE), 2 * LOT));
      await pass(8000);
      const end = play.refuse(FAMILY, [CE]);
      passLevel(play, 'stop loss');
      await pass(4000);
      play.cancelOrders(FAMILY, CE);
      await pass(2000);
      end();
      await pass(15_000);
      play.cancelOrders(PRIMARY, CE);
      await pass(20_000);
    },
    leaves: [{ [CE]: -2 }, { [CE]: -2 }],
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
  'a move that the primary alone refuses opens no new strike there, and who holds one is named': {
    happens: async (play) => {
      const end = await refuseLevel(play, PRIMARY, { part: 'Away' });
      end();
      await pass(10_000);
      expect(play.names(FAMILY, NEXT), 'no stop loss watches it').toBe(true);
    },
    leaves: [{}, { [NEXT]: -HELD }],
  },
  'what he closes himself once he can is a part of what the stop loss owes, and nobody is named as open': {
    happens: async (play) => {
      const end = await refuseLevel(play, PRIMARY, { part: 0.5 });
      end();
      play.act((page) => page.exit(symbolOf(CE), LOT));
      await pass(15_000);
      expect(play.standing()).toEqual([]);
    },
    leaves: [{ [CE]: -2 }, { [CE]: -2 }],
  },
  'what he sells meanwhile stays, and he hears that no stop loss is set on it': {
    happens: async (play) => {
      const end = await refuseLevel(play, PRIMARY);
      const isSaid = play.listen();
      play.act((page) => page.sell(symbolOf(CE), 2 * LOT));
      await pass(2000);
      end();
      await pass(10_000);
      expect(isSaid(CE, 'stop loss')).toBe(true);
    },
    leaves: [{ [CE]: -2 }, { [CE]: -2 }],
  },
  'what he sells meanwhile gets the stop loss of the settings': {
    settings: { predefined_sl: 20 },
    happens: async (play) => {
      const end = await refuseLevel(play, PRIMARY);
      play.act((page) => page.sell(symbolOf(CE), 2 * LOT));
      await pass(2000);
      end();
      await pass(10_000);
      expect(play.holdings()).toEqual([{ [CE]: -2 * LOT }, { [CE]: -2 * LOT }]);
      passLevel(play, 'stop loss', 3);
    },
  },
  'a trailing stop loss that has just moved is owed after a crash as well': {
    settings: { predefined_sl: 10, is_trailing: 1, trail_sl_start_point: 1, trail_sl_amount: 1 },
    happens: async (play) => {
      const end = play.refuse(PRIMARY, [CE]);
      // Until then storage has the level as it was set.
      await pass(5000);
      play.moveTo(24_460);
      await pass(500);
      play.moveTo(24_500);
      await pass(2000);
      await play.reload({ isCrash: true });
      play.moveTo(24_460);
      await pass(2000);
      end();
    },
  },
  'a stop loss acts while a target is owed whose price has gone back': {
    happens: async (play) => {
      setLevel(play, { level: 'stop loss', option: CE, part: 1 });
      const end = await refuseLevel(play, PRIMARY, { level: 'target', part: 0.5 });
      play.moveTo(24_500);
      await pass(3000);
      end();
      passLevel(play, 'stop loss');
    },
  },
  'what a stop loss leaves is protected while its part is owed, also by the next page': {
    settings: { predefined_sl: 10, sl_quantity: '1/2 E' },
    happens: async (play) => {
      const end = await refuseLevel(play, PRIMARY, { part: 0.5 });
      await play.reload();
      passLevel(play, 'stop loss', 2);
      await pass(4000);
      end();
    },
    leaves: [{ [CE]: -1 }, { [CE]: -1 }],
  },
  'a next stop loss that the settings give only while a part is owed is not passed at once': {
    happens: async (play) => {
      const end = await refuseLevel(play, PRIMARY, { part: 0.5 });
      passLevel(play, 'stop loss', 2);
      play.saveSettings({ predefined_sl: 10, sl_quantity: '1/2 E' });
      await play.reload();
      end();
    },
    leaves: [{ [CE]: -2 }, { [CE]: -2 }],
  },
  'who takes away the stop loss of the rest keeps what is owed as well': {
    settings: { predefined_sl: 10 },
    happens: async (play) => {
      const end = await refuseLevel(play, PRIMARY, { part: 0.5 });
      play.act((page) => page.setLevel('stop loss', symbolOf(CE), null, ''));
      await pass(1000);
      end();
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD / 2 }],
  },
  'an exit of everything does not say that nobody exits what a family account still owes': {
    happens: async (play) => {
      const end = await refuseLevel(play, FAMILY);
      const isSaid = play.listen();
      play.act((page) => page.exitAll());
      await pass(2000);
      expect(isSaid(CE, 'got no exit')).toBe(false);
      end();
    },
  },
  'a family account that is switched off while it owes is named': {
    happens: async (play) => {
      const end = await refuseLevel(play, FAMILY);
      play.act((page) => page.changeAccount(2, { copyTradeStatus: 0 }));
      await pass(3000);
      end();
      await pass(10_000);
      expect(play.names(FAMILY, CE)).toBe(true);
    },
    leaves: [{}, { [CE]: -HELD }],
  },
  'after a new sign-in he hears what the primary still owes': {
    happens: async (play) => {
      const end = await refuseLevel(play, PRIMARY);
      await play.signInAnew();
      end();
      await pass(10_000);
      expect(play.names(PRIMARY, CE)).toBe(true);
    },
    leaves: [{ [CE]: -HELD }, {}],
  },
  'after a new sign-in the family pays what it owes': {
    happens: async (play) => {
      const end = await refuseLevel(play, FAMILY);
      await play.signInAnew();
      end();
    },
  },
  'an account whose positions cannot be read owes as well': {
    happens: async (play) => {
      const end = play.fail(FAMILY, { kind: 'refuse', on: /position/i, status: 503 });
      await play.reload();
      setLevel(play, { level: 'stop loss', option: CE, part: 1 });
      await pass(1000);
      passLevel(play, 'stop loss');
      await pass(8000);
      end();
    },
  },
  'no new position is opened to match the primary that has not closed yet': {
    settings: { autoReconcile: 1, reconcileAfter: 5 },
    happens: async (play) => {
      const end = await refuseLevel(play, PRIMARY, { part: 0.5 });
      await pass(40_000);
      expect(play.asked[FAMILY]).toHaveLength(1);
      end();
    },
    leaves: [{ [CE]: -HELD / 2 }, { [CE]: -HELD / 2 }],
  },
  'a reconcile by hand opens nothing that the primary is still to close, and no notice advises one': {
    happens: async (play) => {
      const end = await refuseLevel(play, PRIMARY);
      // Between two tries.
      await pass(32_000);
      expect(play.standing().filter((text) => text.includes('mismatch'))).toEqual([]);
      const hasHeard = play.listen();
      play.act((page) => page.reconcile());
      await pass(3000);
      expect(hasHeard('the primary account still has to close', CE)).toBe(true);
      expect(hasHeard('Pending orders found')).toBe(false);
      expect(play.holdings()[FAMILY]).toEqual({});
      end();
    },
  },
  'a reconcile by hand closes what the family holds the wrong way round, though the primary owes an exit': {
    happens: async (play) => {
      const end = await refuseLevel(play, PRIMARY);
      play.trade(FAMILY, CE, LOT);
      await pass(5000);
      play.act((page) => page.reconcile());
      await pass(5000);
      expect(play.holdings()[FAMILY]).toEqual({});
      end();
    },
  },
  'a stop loss acts once where the family trades alone': {
    settings: { disable_primary: 1 },
    happens: async (play) => {
      const end = await refuseLevel(play, FAMILY);
      end();
      await pass(10_000);
      play.act((page) => page.sell(symbolOf(CE), LOT));
      await pass(5000);
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -1 }],
  },
  'what he closes at his broker pays the stop loss, and the family copies what goes beyond': {
    happens: async (play) => {
      const end = play.refuse(FAMILY, [CE]);
      const endPrimary = await refuseLevel(play, PRIMARY, { part: 0.5 });
      for (const lots of [1, 2]) {
        play.closeAtBroker(PRIMARY, CE, lots * LOT);
        await pass(3000);
      }
      endPrimary();
      end();
    },
    leaves: [{ [CE]: -1 }, { [CE]: -1 }],
  },
  'the copy of what he closes at his broker comes on top of a refused copy of the stop loss': {
    accounts: [
      { brokerName: 'xts', isDirectCopy: 1 },
      { brokerName: 'Zerodha', multiplier: 1 },
    ],
    happens: async (play) => {
      const end = await refuseLevel(play, FAMILY, { part: 0.5 });
      play.closeAtBroker(PRIMARY, CE, LOT);
      await pass(3000);
      end();
    },
    leaves: [{ [CE]: -1 }, { [CE]: -1 }],
  },
  'a second exit is copied while the first one rests at the primary': {
    happens: async (play) => {
      const market = vi.spyOn(play.clients[PRIMARY]!, 'matchAll').mockReturnValue();
      for (const _ of ['first', 'second']) {
        play.act((page) => page.exit(symbolOf(CE), 2 * LOT));
        await pass(6000);
      }
      market.mockRestore();
    },
  },
  'the family gets an exit by hand that it has refused while the primary’s rests': {
    happens: async (play) => {
      const market = vi.spyOn(play.clients[PRIMARY]!, 'matchAll').mockReturnValue();
      const end = play.refuse(FAMILY, [CE]);
      play.act((page) => page.exitAll());
      await pass(6000);
      end();
      await pass(10_000);
      expect(play.holdings()).toEqual([{ [CE]: -HELD * LOT }, {}]);
      market.mockRestore();
    },
  },
  'an exit by hand that rests beside that of a stop loss is named until both have filled': {
    happens: async (play) => {
      const end = play.rest(PRIMARY);
      setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
      await pass(1000);
      passLevel(play, 'stop loss');
      await pass(8000);
      play.act((page) => page.exit(symbolOf(CE), LOT));
      await pass(10_000);
      expect(play.names(PRIMARY, CE)).toBe(true);
      end();
      await pass(10_000);
      expect(play.standing()).toEqual([]);
    },
    leaves: [{ [CE]: -1 }, { [CE]: -1 }],
  },
  'of two exits by hand that rest the second is named once the first has filled': {
    happens: async (play) => {
      const client = play.clients[PRIMARY]!;
      const matchAll = client.matchAll.bind(client);
      const end = play.rest(PRIMARY);
      for (const lots of [2, 1]) {
        play.act((page) => page.exit(symbolOf(CE), lots * LOT));
        await pass(6000);
      }
      client.depth = 2 * LOT;
      matchAll();
      client.depth = Number.POSITIVE_INFINITY;
      await pass(10_000);
      expect(play.holdings()[PRIMARY]).toEqual({ [CE]: -2 * LOT });
      expect(play.names(PRIMARY, CE)).toBe(true);
      end();
      await pass(5000);
      expect(play.standing()).toEqual([]);
    },
    leaves: [{ [CE]: -1 }, { [CE]: -1 }],
  },
  'who takes a stop loss away hears that its exit still waits at the broker': {
    happens: async (play) => {
      const market = vi.spyOn(play.clients[PRIMARY]!, 'matchAll').mockReturnValue();
      setLevel(play, { level: 'stop loss', option: CE, part: 1 });
      await pass(1000);
      passLevel(play, 'stop loss');
      await pass(15_000);
      const isSaid = play.listen();
      play.act((page) => page.setLevel('stop loss', symbolOf(CE), null, ''));
      await pass(1000);
      expect(isSaid(CE, 'still waits at the broker')).toBe(true);
      market.mockRestore();
    },
  },
  'what a broker has rejected is not placed again once he has closed the position there himself': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'xts', multiplier: 1 }],
    happens: async (play) => {
      const end = play.refuse(FAMILY, [CE], 'rejects');
      play.closeAtBroker(FAMILY, CE, HELD * LOT);
      await pass(300);
      end();
      play.closeAtBroker(FAMILY, CE, HELD * LOT);
      await pass(5000);
    },
    leaves: [{ [CE]: -HELD }, {}],
  },
  'a safe exit waits for no order book that its broker refuses to show': {
    happens: async (play) => {
      const end = play.fail(FAMILY, { kind: 'refuse', on: /GET .*orders/, status: 503 });
      play.act((page) => page.safeExit(2));
      await pass(1000);
      expect(play.asked[FAMILY]).toHaveLength(1);
      end();
    },
    leaves: [{ [CE]: -HELD }, {}],
  },
  'the next stop loss stands at the broker once nothing rests there that closes a part as well': {
    settings: { sl_broker: 1, predefined_sl: 10, sl_quantity: '1 E' },
    happens: async (play) => {
      const end = play.rest(PRIMARY);
      setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
      await pass(7000);
      passLevel(play, 'stop loss');
      await pass(15_000);
      const open = () =>
        play.clients[PRIMARY]!.orders.filter(({ status }) => status === 'open' || status === 'waiting').map(
          ({ quantity }) => quantity,
        );
      expect(open()).toEqual([2 * LOT]);
      end();
      play.moveTo(24_595);
      await pass(15_000);
      expect(open(), 'the stop order of the rest').toEqual([2 * LOT]);
    },
    leaves: [{ [CE]: -2 }, { [CE]: -2 }],
  },
  'a stop loss at the broker is not placed anew while its level acts': {
    settings: { sl_broker: 1 },
    happens: async (play) => {
      const end = await refuseLevel(play, PRIMARY);
      const { orders } = play.clients[PRIMARY]!;
      const { length } = orders;
      await pass(10_000);
      expect(orders.slice(length).filter(({ triggerPrice }) => triggerPrice > 0)).toEqual([]);
      end();
    },
  },
  'a stop loss that fills at the broker while no page is there closes its part at the family too, and once': {
    settings: { sl_broker: 1 },
    happens: async (play) => {
      await guardAtBroker(play, 0.5);
      const isBack = play.reload();
      await pass(300);
      await fillStopOrder(play);
      await isBack;
      await pass(10_000);
      await fillStopOrder(play);
    },
    leaves: [{ [CE]: -HELD / 2 }, { [CE]: -HELD / 2 }],
  },
  'so does one that fills while the order line is lost, also where the price then stays beyond it': {
    settings: { sl_broker: 1 },
    happens: async (play) => {
      await guardAtBroker(play, 0.5);
      play.loseLine(PRIMARY);
      await fillStopOrder(play);
      play.moveTo(24_540);
      for (let times = 0; times < 12; times++) {
        play.loseLine(PRIMARY);
        await pass(250);
      }
      await pass(15_000);
    },
    leaves: [{ [CE]: -HELD / 2 }, { [CE]: -HELD / 2 }],
  },
  'it does so though the trade book cannot be read': {
    settings: { sl_broker: 1 },
    happens: async (play) => {
      await guardAtBroker(play, 1);
      const end = play.fail(PRIMARY, { kind: 'refuse', on: /trades/, status: 503 });
      const isBack = play.reload();
      await pass(300);
      await fillStopOrder(play);
      await isBack;
      await pass(10_000);
      expect(play.holdings()[FAMILY]).toEqual({});
      end();
    },
  },
  'it leaves alone what has been opened anew since the family was closed': {
    settings: { sl_broker: 1 },
    happens: async (play) => {
      await guardAtBroker(play, 1);
      const isBack = play.reload({ gap: 5000 });
      await pass(300);
      await fillStopOrder(play);
      play.closeAtBroker(FAMILY, CE, HELD * LOT);
      await pass(500);
      for (const account of [PRIMARY, FAMILY]) play.trade(account, CE, -2 * LOT);
      await isBack;
      await pass(10_000);
    },
    leaves: [{ [CE]: -2 }, { [CE]: -2 }],
  },
  'it closes what the family still holds where the primary has opened anew': {
    settings: { sl_broker: 1 },
    happens: async (play) => {
      await guardAtBroker(play, 1);
      const end = play.loseLineFor(PRIMARY);
      await fillStopOrder(play);
      play.act((page) => page.sell(symbolOf(CE), 2 * LOT));
      await pass(3000);
      end();
    },
    leaves: [{ [CE]: -2 }, { [CE]: -2 }],
  },
  'of one that has filled in part before, the rest is copied whole': {
    settings: { sl_broker: 1 },
    happens: async (play) => {
      await guardAtBroker(play, 0.5);
      const client = play.clients[PRIMARY]!;
      let depth = LOT;
      Object.defineProperty(client, 'depth', { get: () => depth, set: () => {} });
      const halt = () => {
        depth = 0;
      };
      client.on('trade', halt);
      await fillStopOrder(play);
      play.act((page) => page.reconcile());
      await pass(2500);
      expect(play.holdings()).toEqual([{ [CE]: -3 * LOT }, { [CE]: -3 * LOT }]);
      const end = play.loseLineFor(PRIMARY);
      client.off('trade', halt);
      depth = Number.POSITIVE_INFINITY;
      await fillStopOrder(play);
      end();
    },
    leaves: [{ [CE]: -HELD / 2 }, { [CE]: -HELD / 2 }],
  },
};

prepareDays();
for (const [title, { happens, leaves = [{}, {}], ...setup }] of Object.entries(moments))
  scene(
    title,
    {
      accounts: [{ brokerName: 'xts' }, { brokerName: 'Zerodha', multiplier: 1 }],
      holds: [{ [CE]: -HELD * LOT }],
      ...setup,
    },
    async (play) => {
      await happens(play);
      const due = leaves.map((lots) =>
        Object.fromEntries(Object.entries(lots).map(([option, size]) => [option, size * LOT])),
      );
      await pass(40_000, () => JSON.stringify(play.holdings()) === JSON.stringify(due));
      await pass(5000);
      expect(play.holdings()).toEqual(due);
    },
  );

const FOUR = ['CE 24500', 'PE 24500', 'CE 24600', 'PE 24400'];
scene(
  'four accounts that refuse four options are told of in one line, with the reason',
  {
    accounts: (['xts', 'Zerodha', 'Kotak', 'xts'] as const).map((brokerName) => ({
      brokerName,
      multiplier: 1,
    })),
    holds: [Object.fromEntries(FOUR.map((option) => [option, -HELD * LOT]))],
  },
  async (play) => {
    for (const account of play.clients.keys()) play.refuse(account, FOUR);
    play.act((page) => page.setLevel('MTM limit', symbolOf(CE), 1000, '1'));
    await pass(1000);
    passLevel(play, 'MTM limit');
    await pass(30_000);
    expect(play.standing()).toHaveLength(1);
    const [line = '', ...others] = play.standing()[0]!.split('\n');
    expect(others).toEqual([]);
    for (const words of [...play.clients.map(({ clientCode }) => clientCode), ...FOUR, 'RMS: blocked'])
      expect(line).toContain(words);
  },
);

const SHORTS = { [CE]: -LOT, 'PE 24500': -LOT };
scene(
  'after an exit of half a family account moves its hedges with the primary, though its share is half a lot',
  {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'Zerodha', multiplier: 0.5 }],
    holds: [
      { [CE]: -2 * LOT, 'PE 24500': -2 * LOT, 'CE 24800': 2 * LOT, 'PE 24200': 2 * LOT },
      { ...SHORTS, 'CE 24800': LOT, 'PE 24200': LOT },
    ],
  },
  async (play) => {
    play.act((page) => page.exitShare(0.5));
    await pass(3000);
    for (const hedge of ['CE 24800', 'PE 24200'])
      play.act((page) => page.move(symbolOf(hedge), 'Close', LOT));
    await pass(3000);
    const hedged = { ...SHORTS, 'CE 24750': LOT, 'PE 24250': LOT };
    expect(play.holdings()).toEqual([hedged, hedged]);
    play.act((page) => page.exitAll());
    await pass(10_000);
    expect(play.holdings()).toEqual([{}, {}]);
  },
);

const HEDGED = { [CE]: -LOT, 'CE 24800': LOT };
scene(
  'a level that moves a hedge moves that of a small account as well',
  { accounts: [{ brokerName: 'xts' }, { brokerName: 'Zerodha', multiplier: 0.5 }], holds: [HEDGED] },
  async (play) => {
    play.act((page) => page.setLevel('spot level', symbolOf('CE 24800'), 20, 'close_1'));
    await pass(1000);
    play.moveTo(24_550);
    await pass(6000);
    const moved = { [CE]: -LOT, 'CE 24750': LOT };
    expect(play.holdings()).toEqual([moved, moved]);
  },
);

scene(
  'a target of the whole book that was refused and is missed again closes nothing, also when he closes one option himself',
  { accounts: [{ brokerName: 'xts' }], holds: [{ [CE]: -HELD * LOT, [NEXT]: -HELD * LOT }] },
  async (play) => {
    const end = play.refuse(PRIMARY, [CE, NEXT]);
    play.act((page) => page.setMtmTarget(1000));
    await pass(1000);
    passLevel(play, 'target');
    await pass(4000);
    play.moveTo(24_500);
    await pass(2000);
    end();
    play.act((page) => page.exit(symbolOf(NEXT), HELD * LOT));
    await pass(10_000);
    expect(play.holdings()).toEqual([{ [CE]: -HELD * LOT }]);
  },
);

scene(
  'an entry that is rejected is not placed again once everything has been exited since',
  {
    accounts: [{ brokerName: 'xts' }],
    settings: { max_nifty_qty: HELD * LOT },
    holds: [{ [CE]: -3 * LOT }],
  },
  async (play) => {
    const [client] = play.clients;
    play.fail(PRIMARY, { kind: 'slow', on: /POST .*\/orders$/, delay: 300, times: 1 });
    let sales = 0;
    client!.rejects = ({ side }) => (side === 'SELL' && ++sales === 2 ? 'RMS: margin exceeds' : undefined);
    play.act((page) => page.sell(symbolOf(CE), LOT));
    await pass(5);
    play.act((page) => page.sell(symbolOf(CE), LOT));
    await pass(600);
    play.act((page) => page.exitAll());
    await pass(20_000);
    expect(sales, 'both have reached the broker').toBe(2);
    expect(play.holdings()).toEqual([{}]);
  },
);

scene(
  'a paper exit that the account service refuses is told of, and tried again, also by the next page',
  { accounts: [{ brokerName: 'xts' }], holds: [{}], settings: { isPaperMode: 1, predefined_sl: 10 } },
  async (play) => {
    play.act((page) => page.sell(symbolOf(CE), HELD * LOT));
    await pass(3000);
    setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
    const end = play.failPaperOrders({ kind: 'refuse' });
    await pass(1000);
    passLevel(play, 'stop loss');
    await pass(8000);
    expect(play.names(PRIMARY, CE)).toBe(true);
    await play.reload();
    await pass(10_000);
    expect(play.names(PRIMARY, CE), 'after a reload').toBe(true);
    end();
    await pass(20_000, () => play.standing().length === 0);
    expect(play.standing()).toEqual([]);
  },
);

const onPaper = { accounts: [{ brokerName: 'xts' as const }], holds: [{ [CE]: -HELD * LOT }], isPaper: true };

scene(
  'what a refused paper exit has left open the next page names as well, until he closes it',
  onPaper,
  async (play) => {
    const end = play.refuse(PRIMARY, [CE]);
    play.act((page) => page.exit(symbolOf(CE), 2 * LOT));
    await pass(3000);
    expect(play.names(PRIMARY, CE)).toBe(true);
    await play.reload();
    await pass(3000);
    expect(play.names(PRIMARY, CE), 'after a reload').toBe(true);
    end();
    play.act((page) => page.exit(symbolOf(CE), 2 * LOT));
    await pass(10_000, () => !play.names(PRIMARY, CE));
    expect(play.names(PRIMARY, CE), 'once he has closed').toBe(false);
  },
);

scene(
  'a paper exit that is refused late ends no schedule: the position is still open',
  onPaper,
  async (play) => {
    play.act(() => scheduleExit(50, 1800));
    const end = play.refuse(PRIMARY, [CE]);
    play.failPaperOrders({ kind: 'slow', delay: 12_000 });
    play.act((page) => page.exitAll());
    await pass(14_000);
    expect(play.names(PRIMARY, CE)).toBe(true);
    expect(play.standing().filter((text) => text.startsWith('Nothing is open'))).toEqual([]);
    end();
  },
);

scene(
  'what he closes on paper while a refused stop loss is sent again is a part of what that owes',
  onPaper,
  async (play) => {
    setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
    await pass(1000);
    const end = play.refuse(PRIMARY, [CE]);
    passLevel(play, 'stop loss');
    await pass(1000);
    play.failPaperOrders({ kind: 'slow', delay: 3000, times: 1 });
    await pass(3000);
    play.act((page) => page.exit(symbolOf(CE), LOT));
    await pass(5000);
    end();
    await pass(30_000, () => play.standing().length === 0);
    expect(play.holdings()).toEqual([{ [CE]: (-HELD / 2) * LOT }]);
    expect(play.standing()).toEqual([]);
  },
);

scene('nothing is said of two paper exits that leave before one is answered', onPaper, async (play) => {
  play.failPaperOrders({ kind: 'late', delay: 400 });
  play.act((page) => page.exit(symbolOf(CE), LOT));
  await pass(150);
  play.act((page) => page.exit(symbolOf(CE), LOT));
  await pass(8000);
  expect(play.standing()).toEqual([]);
});

scene('a paper position whose exit is refused late keeps its stop loss', onPaper, async (play) => {
  setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
  await pass(1000);
  const end = play.refuse(PRIMARY, [CE]);
  play.failPaperOrders({ kind: 'slow', delay: 1500 });
  play.act((page) => page.exitAll());
  await pass(10_000);
  end();
  passLevel(play, 'stop loss');
  await pass(10_000);
  expect(play.holdings()).toEqual([{ [CE]: (-HELD / 2) * LOT }]);
});

scene('a refused stop loss on paper waits while his own exit is tried again', onPaper, async (play) => {
  setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
  await pass(1000);
  const end = play.refuse(PRIMARY, [CE]);
  play.failPaperOrders({ kind: 'slow', delay: 1500 });
  passLevel(play, 'stop loss');
  // Its next try is due while his exit has no answer yet.
  await pass(8000);
  play.act((page) => page.exit(symbolOf(CE), LOT));
  await pass(1700);
  end();
  await pass(30_000);
  expect(play.holdings()).toEqual([{ [CE]: (-HELD / 2) * LOT }]);
});

scene(
  'his own limit order that may open a position is named by the next page as well, until it has gone',
  { accounts: [{ brokerName: 'xts' }], holds: [{ [CE]: -HELD * LOT }] },
  async (play) => {
    const client = play.clients[PRIMARY]!;
    const contract = play.market.contract(symbolOf(CE))!;
    const terms = { contract, side: 'BUY', quantity: LOT, limitPrice: 1, triggerPrice: 0, tag: '' } as const;
    const { id } = client.place(terms);
    await pass(2000);
    play.act((page) => page.exitAll());
    await pass(15_000);
    expect(play.names(PRIMARY, CE)).toBe(true);
    await play.reload();
    await pass(10_000);
    expect(play.names(PRIMARY, CE), 'after a reload').toBe(true);
    client.cancel(id);
    await pass(5000);
    expect(play.names(PRIMARY, CE), 'once it has gone').toBe(false);
  },
);

scene(
  'what he sells anew is closed by his next exit at once, though the positions lack it for a while',
  {
    accounts: [{ brokerName: 'Upstox' }, { brokerName: 'Upstox', multiplier: 1 }],
    holds: [{ [CE]: -HELD * LOT }],
    lags: [15_000, 15_000],
  },
  async (play) => {
    play.act((page) => page.exit(symbolOf(CE), HELD * LOT));
    await pass(100);
    play.act((page) => page.sell(symbolOf(CE), HELD * LOT));
    await pass(400);
    play.act((page) => page.exit(symbolOf(CE), HELD * LOT));
    await pass(3000);
    expect(play.holdings()).toEqual([{}, {}]);
    await pass(20_000);
    expect(play.holdings()).toEqual([{}, {}]);
    expect(play.standing()).toEqual([]);
  },
);
