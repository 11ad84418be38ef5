// @vitest-environment jsdom
// Exits fill in parts, rest or are cut short while the trader and his levels trade on. Each of these moments has once
// left an account open in silence, closed what should have stayed, or opened something twice.
import { expect, vi } from 'vitest';
import { prepareDays } from './testing/common/page';
import { pass } from './testing/common/pageLife';
import { LOT, symbolOf } from './testing/scenes/brokers';
import { nextLevel, passLevel, setLevel } from './testing/scenes/levels';
import { CE, FAMILY, HELD, NEXT, PRIMARY, playMoments, refuseLevel } from './testing/scenes/moments';
import { type Scene, type Setup, scene } from './testing/scenes/scene';

await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));

/** The primary has refused a stop loss for one of four lots. It takes the next order, and rejects it seconds later. */
const rejectLate = async (play: Scene, deed: Parameters<Scene['act']>[0]) => {
  const end = await refuseLevel(play, PRIMARY, { part: 0.25 });
  const endLate = play.refuse(PRIMARY, [CE], 'rejects late');
  end();
  play.act(deed);
  await pass(1000);
  endLate();
  await pass(5000);
};

prepareDays();
playMoments({
  'what he closes himself beside a refused stop loss is sent again whole where it is rejected late': {
    accounts: [{ brokerName: 'xts' }],
    happens: (play) => rejectLate(play, (page) => page.exit(symbolOf(CE), 3 * LOT)),
    leaves: [{ [CE]: -1 }],
  },
  'what he moves beside a refused stop loss is sent again whole where it is rejected late': {
    accounts: [{ brokerName: 'xts' }],
    happens: (play) => rejectLate(play, (page) => page.move(symbolOf(CE), 'Away', 3 * LOT)),
    leaves: [{ [CE]: -1, [NEXT]: -3 }],
  },
  'of two orders of his own that fill at once the family closes no lot twice': {
    settings: { copyDelay: 500 },
    happens: async (play) => {
      for (let count = 0; count < 2; count++) play.trade(PRIMARY, CE, LOT);
      await pass(5000);
    },
    leaves: [{ [CE]: -2 }, { [CE]: -2 }],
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
  'the next page counts what has filled of an exit that is cut short, though the positions lack it': {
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
  'the next page says that a sale has not filled which the broker has cancelled meanwhile': {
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
  'a family account pays what it owes of a carried position, though its broker lists none for long': {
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

scene('he can take back his own exit at once where the family trades alone', familyAlone, async (play) => {
  const client = play.clients[FAMILY]!;
  const { cancel } = client;
  client.cancel = (id) => cancel.call(client, id, 'Cancelled by user');
  exitTwo(play);
  const id = await restNext(play);
  play.act((page) => page.cancel(2, id));
  await pass(15_000);
  expect(play.holdings()[FAMILY]).toEqual({ [CE]: -HELD * LOT });
});

scene('he can take back his own exit that was refused at first', familyAlone, async (play) => {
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
