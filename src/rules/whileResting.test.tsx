// @vitest-environment jsdom
// An exit rests at its broker, and the trader takes it back or changes it, or something else closes the same position.
// What he keeps has to stay open and guarded, and nothing may be closed twice.
import { expect, vi } from 'vitest';
import { now } from '../model';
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

/** The trader's exit rests at each account that takes it, because the market has left its limit. */
const restExit = async (play: Scene, lots = HELD / 2) => {
  const ends = [PRIMARY, FAMILY].map(play.rest);
  await pass(1000);
  play.act((page) => page.exit(symbolOf(CE), lots * LOT));
  await pass(1000);
  play.moveTo(24_515);
  for (const end of ends) end();
};

/** Fills one lot of what rests at the primary. */
const fillLot = async ({ clients, rest, moveTo }: Scene) => {
  const client = clients[PRIMARY]!;
  const matchAll = client.matchAll.bind(client);
  const end = rest(PRIMARY);
  moveTo(24_440);
  client.depth = LOT;
  matchAll();
  moveTo(24_515);
  end();
  await pass(5000);
};

/** Whether a stop order stands at the primary's broker. */
const isGuarded = ({ clients }: Scene) =>
  clients[PRIMARY]!.orders.some(({ triggerPrice, status }) => triggerPrice > 0 && status === 'waiting');

/** Places a stop order on the broker's own screen, at this many times the price. It is limited to its stop price. */
const placeStop = ({ clients, market, price }: Scene, distance: number, lots = HELD) => {
  const stopPrice = Math.round(price(CE) * distance * 20) / 20;
  clients[PRIMARY]!.place({
    ...{ contract: market.contract(symbolOf(CE))!, side: 'BUY', quantity: lots * LOT, tag: '' },
    ...{ triggerPrice: stopPrice, limitPrice: stopPrice },
  });
};

/** Places the trader's own target at his broker, near the price. */
const placeTarget = ({ clients, market, price }: Scene, account = PRIMARY, lots = HELD) =>
  clients[account]!.place({
    ...{ contract: market.contract(symbolOf(CE))!, side: 'BUY', quantity: lots * LOT, tag: '' },
    ...{ triggerPrice: 0, limitPrice: Math.round(price(CE)) - 15 },
  });

const openStops = ({ clients }: Scene): number[] =>
  clients[PRIMARY]!.orders.flatMap(({ triggerPrice, status, quantity }) =>
    triggerPrice > 0 && status === 'waiting' ? quantity : [],
  );

/** Leaves a stop order at the broker for one half, and the trader's exit of the other half resting at all accounts. */
const restBesideStop = async (play: Scene) => {
  await guardAtBroker(play, 0.5);
  await restExit(play);
  await pass(10_000);
};

/** The price comes back to the stop, but not to the exit that rests. */
const fillStopAlone = async ({ moveTo }: Scene) => {
  moveTo(24_560);
  await pass(400);
  moveTo(24_515);
  await pass(4000);
};

/** Cancels the exit in the order books, at the family first. */
const takeBackExit = async (play: Scene, reason?: string) => {
  for (const client of play.clients.toReversed()) {
    for (const { id, status } of client.orders) if (status === 'open') client.cancel(id, reason);
    await pass(5000);
  }
  await pass(10_000);
};

/** With these settings, an exit rests at its broker once the market has moved away from it. */
const AT_LIMIT = { open_order_type: 'Market Protection', limit_price: 1 } as const;

prepareDays();
playMoments({
  'who cancels his own exit in the order books keeps the position, at whichever account he begins': {
    settings: AT_LIMIT,
    happens: async (play) => {
      await restExit(play);
      await pass(8000);
      await takeBackExit(play, 'Cancelled by user');
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
  'nobody says that a position may still be open whose exit he has cancelled in the order book': {
    settings: AT_LIMIT,
    happens: async (play) => {
      await restExit(play, HELD);
      await pass(15_000);
      for (const [place, { orders }] of play.clients.entries()) {
        for (const { id, status } of orders)
          if (status === 'open') play.act((page) => page.cancel(place + 1, id));
        await pass(5000);
      }
      await pass(10_000);
      expect(play.standing()).toEqual([]);
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
  'nor if the exit stands there in several orders, which he cancels one by one': {
    settings: { ...AT_LIMIT, order_slice_lot: 1 },
    happens: async (play) => {
      await restExit(play, HELD);
      await pass(8000);
      for (const [place, { orders }] of play.clients.entries())
        for (const { id } of orders.filter(({ status }) => status === 'open')) {
          play.act((page) => page.cancel(place + 1, id));
          await pass(500);
        }
      await pass(10_000);
      expect(play.standing()).toEqual([]);
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
  'if he cancels his exit at the primary alone and exits anew, the family closes as well': {
    settings: AT_LIMIT,
    happens: async (play) => {
      await restExit(play, HELD);
      await pass(10_000);
      play.act((page) => page.cancel(1, play.clients[PRIMARY]!.orders.at(-1)!.id));
      await pass(6000);
      play.act((page) => page.exit(symbolOf(CE), HELD * LOT));
    },
  },
  'where he cancels one of its orders and the others fill, an account that has refused it is named': {
    settings: { ...AT_LIMIT, order_slice_lot: 1 },
    happens: async (play) => {
      const end = play.refuse(FAMILY, [CE]);
      await restExit(play, HELD);
      await pass(8000);
      play.act((page) => page.cancel(1, play.clients[PRIMARY]!.orders.at(-1)!.id));
      await pass(8000);
      play.moveTo(24_400);
      await pass(8000);
      end();
      expect([PRIMARY, FAMILY].map((account) => play.names(account, CE))).toEqual([false, true]);
    },
    leaves: [{ [CE]: -1 }, { [CE]: -HELD }],
  },
  'a stop loss closes all of its part beside an exit that he has cancelled in part': {
    settings: { ...AT_LIMIT, order_slice_lot: 1 },
    happens: async (play) => {
      const cancelNewest = () => {
        for (const [place, { orders }] of play.clients.entries()) {
          const open = orders.findLast(({ status }) => status === 'open');
          if (open) play.act((page) => page.cancel(place + 1, open.id));
        }
      };
      setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
      await pass(1000);
      await restExit(play);
      await pass(8000);
      cancelNewest();
      await pass(3000);
      passLevel(play, 'stop loss');
      await pass(8000);
      cancelNewest();
    },
    leaves: [{ [CE]: -2 }, { [CE]: -2 }],
  },
  'a position is named whose exit the exchange may have cancelled, until he guards it anew': {
    settings: AT_LIMIT,
    happens: async (play) => {
      await restExit(play, HELD);
      await pass(15_000);
      await takeBackExit(play, 'Cancelled by the exchange');
      expect([PRIMARY, FAMILY].map((account) => play.names(account, CE))).toEqual([true, true]);
      setLevel(play, { level: 'stop loss', option: CE, part: 1 });
      await play.reload();
      await pass(2000);
      expect(play.standing()).toEqual([]);
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
  'a stop order closes the family as well after the primary has refused an exit of a part': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'xts', multiplier: 1 }],
    settings: { sl_broker: 1 },
    happens: async (play) => {
      await guardAtBroker(play, 1);
      const end = play.refuse(PRIMARY, [CE], 'rejects');
      play.act((page) => page.exit(symbolOf(CE), (HELD / 2) * LOT));
      await pass(12_000);
      end();
      await fillStopOrder(play);
    },
  },
  'a position whose exit has been cancelled is named though its stop loss stands at the broker again': {
    settings: { ...AT_LIMIT, sl_broker: 1 },
    happens: async (play) => {
      await guardAtBroker(play, 1);
      await restExit(play, HELD);
      await pass(10_000);
      await takeBackExit(play);
      expect([isGuarded(play), play.names(PRIMARY, CE)]).toEqual([true, true]);
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
  'a position whose exit has been cancelled is named until he exits as much of it anew': {
    settings: AT_LIMIT,
    happens: async (play) => {
      await restExit(play);
      await pass(15_000);
      await takeBackExit(play);
      play.act((page) => page.exit(symbolOf(CE), LOT));
      await pass(6000);
      expect(play.names(PRIMARY, CE), 'a part is still open').toBe(true);
      play.act((page) => page.exit(symbolOf(CE), (HELD / 2) * LOT));
      await pass(6000);
      expect(play.standing()).toEqual([]);
    },
    leaves: [{ [CE]: -1 }, { [CE]: -1 }],
  },
  'a position is named whose exit the program has moved often enough and gives up': {
    settings: { open_order_type: 'Market Limit', market_limit_modify_count: 1 },
    happens: async (play) => {
      play.rest(PRIMARY);
      play.act((page) => page.exitAll());
      await pass(20_000);
      expect(play.names(PRIMARY, CE)).toBe(true);
    },
    leaves: [{ [CE]: -HELD }, {}],
  },
  'who cancels his own exit at once keeps the position as well': {
    settings: AT_LIMIT,
    happens: async (play) => {
      await restExit(play);
      await pass(3000);
      await takeBackExit(play, 'Cancelled by user');
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
  'an exit that the broker of the family cancels at once is sent again, though the primary’s rests': {
    settings: AT_LIMIT,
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
      settings: AT_LIMIT,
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
  'no stop order stands at the broker for what an exit that rests is to close: both would fill': {
    settings: { open_order_type: 'Market Protection', limit_price: 1, sl_broker: 1 },
    happens: async (play) => {
      await guardAtBroker(play, 1);
      await restExit(play);
      await pass(10_000);
      await fillStopOrder(play);
    },
  },
  'a stop loss that rests closes no more than is left once he has closed a part at his broker': {
    settings: AT_LIMIT,
    happens: async (play) => {
      const end = play.rest(FAMILY);
      setLevel(play, { level: 'stop loss', option: CE, part: 1 });
      await pass(1000);
      passLevel(play, 'stop loss');
      await pass(10_000);
      play.closeAtBroker(FAMILY, CE, LOT);
      await pass(10_000);
      end();
    },
  },
  'an MTM stop loss fills beside no stop order that the price passes a moment later': {
    settings: { sl_broker: 1 },
    happens: async (play) => {
      await guardAtBroker(play, 1);
      setLevel(play, { level: 'MTM limit', option: CE, part: 1 });
      await pass(1000);
      play.moveTo(24_516);
      await pass(100);
      for (const spot of [24_560, 24_505]) play.moveTo(spot);
      await pass(10_000);
    },
  },
  'an exit leaves at once beside a stop order near the price': {
    settings: { sl_broker: 1 },
    weather: 'slow',
    happens: async (play) => {
      await guardAtBroker(play, 1);
      play.moveTo(24_516);
      await pass(1000);
      const pressedAt = now();
      play.act((page) => page.exit(symbolOf(CE), HELD * LOT));
      await pass(8000);
      expect(play.asked[PRIMARY]!.at(-1)! - pressedAt).toBeLessThan(100);
    },
  },
  'an exit that fills in parts stays as it is, but closes no more than he has left to it at his broker': {
    settings: AT_LIMIT,
    happens: async (play) => {
      await restExit(play, HELD);
      await pass(8000);
      await fillLot(play);
      await fillLot(play);
      expect(play.asked[PRIMARY]).toHaveLength(1);
      play.closeAtBroker(PRIMARY, CE, LOT);
      await pass(8000);
      play.moveTo(24_440);
      await pass(4000);
    },
  },
  'an exit that rests is withdrawn where he has closed as much and more, and what he keeps is named': {
    settings: AT_LIMIT,
    happens: async (play) => {
      await restExit(play);
      await pass(10_000);
      play.closeAtBroker(PRIMARY, CE, 3 * LOT);
      await pass(8000);
      play.moveTo(24_440);
      await pass(4000);
      expect(play.names(PRIMARY, CE)).toBe(true);
    },
    leaves: [{ [CE]: -1 }, {}],
  },
  'what an exit turns round is named where the price is back before it can be withdrawn': {
    settings: AT_LIMIT,
    happens: async (play) => {
      await restExit(play, HELD);
      await pass(8000);
      play.closeAtBroker(PRIMARY, CE, 2 * LOT);
      await pass(500);
      play.moveTo(24_440);
      await pass(4000);
      expect(play.names(PRIMARY, CE)).toBe(true);
    },
    leaves: [{ [CE]: 2 }, {}],
  },
  'an exit leaves his own stop order alone': {
    happens: async (play) => {
      placeStop(play, 1.02);
      await pass(4000);
      play.act((page) => page.exit(symbolOf(CE), LOT));
      await pass(2000);
      expect(openStops(play)).toEqual([HELD * LOT]);
      play.act((page) => page.exit(symbolOf(CE), (HELD - 1) * LOT));
    },
  },
  'his own stop order guards what he holds where the broker refuses the exit': {
    happens: async (play) => {
      placeStop(play, 1.02);
      await pass(4000);
      play.refuse(PRIMARY, [CE]);
      play.act((page) => page.exitAll());
      await pass(4000);
      for (const spot of [24_560, 24_500]) play.moveTo(spot);
      await pass(4000);
    },
  },
  'after an exit the family does not follow his own stop order, and what that opens is named': {
    settings: { autoReconcile: 1, reconcileAfter: 5 },
    happens: async (play) => {
      placeStop(play, 1.02);
      play.clients[PRIMARY]!.place({
        ...{ contract: play.market.contract(symbolOf(CE))!, side: 'BUY', quantity: HELD * LOT, tag: '' },
        ...{ triggerPrice: 0, limitPrice: 20 },
      });
      await pass(4000);
      play.act((page) => page.exitAll());
      await pass(5000);
      for (const spot of [24_560, 24_500]) play.moveTo(spot);
      await pass(10_000);
      expect(play.standing().join()).toContain(`${CE} may still be open`);
    },
    leaves: [{ [CE]: HELD }, {}],
  },
  'after an exit at Kotak, where the order book alone tells of it, his stop order is not followed': {
    accounts: [{ brokerName: 'Kotak' }, { brokerName: 'Zerodha', multiplier: 1 }],
    happens: async (play) => {
      placeStop(play, 1.02);
      await pass(4000);
      play.act((page) => page.exitAll());
      await pass(5000);
      for (const spot of [24_560, 24_500]) play.moveTo(spot);
      await pass(10_000);
    },
    leaves: [{ [CE]: HELD }, {}],
  },
  'after an exit the family does not follow his own target': {
    happens: async (play) => {
      placeTarget(play);
      await pass(4000);
      play.act((page) => page.exitAll());
      await pass(5000);
      play.moveTo(24_440);
      await pass(10_000);
    },
    leaves: [{ [CE]: HELD }, {}],
  },
  'the family does not follow his own target where an exit fills in the same moment': {
    settings: AT_LIMIT,
    happens: async (play) => {
      await restExit(play, HELD);
      await pass(5000);
      placeTarget(play);
      await pass(4000);
      play.moveTo(24_440);
      await pass(10_000);
      expect(play.names(PRIMARY, CE)).toBe(true);
    },
    leaves: [{ [CE]: HELD }, {}],
  },
  'no reconcile has the family follow the filled part of his own target after an exit': {
    settings: { autoReconcile: 1, reconcileAfter: 5 },
    happens: async (play) => {
      const target = placeTarget(play);
      await pass(4000);
      play.act((page) => page.exitAll());
      await pass(5000);
      // One lot of the target fills, and the rest is cancelled.
      play.clients[PRIMARY]!.fillsAtMost.set(target, LOT);
      play.moveTo(24_440);
      await pass(15_000);
    },
    leaves: [{ [CE]: 1 }, {}],
  },
  'his own targets at both accounts fill in the same moment, and the copy closes nothing once more': {
    happens: async (play) => {
      for (const account of [PRIMARY, FAMILY]) placeTarget(play, account);
      await pass(4000);
      play.moveTo(24_440);
      await pass(5000);
    },
  },
  'the copy of his own target closes nothing once more where that of the family fills lot by lot': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'xts', multiplier: 1 }],
    happens: async (play) => {
      for (const account of [PRIMARY, FAMILY]) placeTarget(play, account);
      await pass(4000);
      play.clients[FAMILY]!.depth = LOT;
      play.moveTo(24_440);
      await pass(5000);
    },
  },
  'the target of the program closes nothing once more where the price passes his own at once': {
    happens: async (play) => {
      placeTarget(play);
      setLevel(play, { level: 'target', option: CE, part: 1 });
      await pass(4000);
      play.moveTo(24_440);
      await pass(5000);
    },
  },
  'where an exit of a part withdraws his own target for all, he is told': {
    happens: async (play) => {
      placeTarget(play);
      await pass(4000);
      const end = play.rest(PRIMARY);
      play.moveTo(24_440);
      await pass(1000);
      const hasSaid = play.listen();
      play.act((page) => page.exit(symbolOf(CE), LOT));
      await pass(1000);
      end();
      expect(hasSaid(CE, `${(HELD - 1) * LOT} stay open`)).toBe(true);
    },
    leaves: [{ [CE]: 1 - HELD }, { [CE]: 1 - HELD }],
  },
  'two of his targets fill in the same moment, and the family closes no more than the primary': {
    happens: async (play) => {
      for (const lots of [1, 1]) placeTarget(play, PRIMARY, lots);
      await pass(4000);
      play.moveTo(24_440);
      await pass(10_000);
    },
    leaves: [{ [CE]: -2 }, { [CE]: -2 }],
  },
  'what his target opens once an exit has closed a part before it, the family does not follow': {
    happens: async (play) => {
      placeTarget(play);
      await pass(4000);
      play.act((page) => page.exit(symbolOf(CE), 2 * LOT));
      await pass(6000);
      play.moveTo(24_440);
      await pass(10_000);
    },
    leaves: [{ [CE]: 2 }, {}],
  },
  'what his target opens is not followed where it has closed a part itself long before he exits the rest': {
    happens: async (play) => {
      placeTarget(play);
      await pass(4000);
      await fillLot(play);
      await pass(15_000);
      play.act((page) => page.exit(symbolOf(CE), 3 * LOT));
      await pass(6000);
      play.moveTo(24_440);
      await pass(10_000);
    },
    leaves: [{ [CE]: 3 }, {}],
  },
  'what his target opens is not followed where the page was loaded anew before he exits the rest': {
    happens: async (play) => {
      placeTarget(play);
      await pass(4000);
      await fillLot(play);
      await pass(15_000);
      await play.reload();
      play.act((page) => page.exit(symbolOf(CE), 3 * LOT));
      await pass(6000);
      play.moveTo(24_440);
      await pass(10_000);
    },
    leaves: [{ [CE]: 3 }, {}],
  },
  'what his stop order opens is not followed at a broker who does not tell that it was one': {
    accounts: [{ brokerName: 'Kambala' }, { brokerName: 'Zerodha', multiplier: 1 }],
    happens: async (play) => {
      placeStop(play, 1.1);
      await pass(4000);
      play.act((page) => page.exit(symbolOf(CE), 2 * LOT));
      await pass(6000);
      for (const spot of [24_560, 24_500]) play.moveTo(spot);
      await pass(10_000);
    },
    leaves: [{ [CE]: 2 }, {}],
  },
  'a stop order that is to turn the position round is followed, though it fills lot by lot': {
    accounts: [{ brokerName: 'Kambala' }, { brokerName: 'Zerodha', multiplier: 1 }],
    happens: async (play) => {
      placeStop(play, 1.1, 2 * HELD);
      await pass(4000);
      const end = play.rest(PRIMARY);
      play.moveTo(24_560);
      end();
      // The first round only triggers the order.
      for (let lot = 0; lot <= 2 * HELD; lot++) await fillLot(play);
    },
    leaves: [{ [CE]: HELD }, { [CE]: HELD }],
  },
  'an exit does not wait for long for a stop order that the price has passed': {
    happens: async (play) => {
      placeStop(play, 1.02);
      await pass(4000);
      play.moveTo(24_540);
      await pass(2000);
      play.fail(PRIMARY, { kind: 'slow', on: /DELETE/, delay: 20_000 });
      play.act((page) => page.exit(symbolOf(CE), HELD * LOT));
      await pass(4000);
      expect(play.holdings()).toEqual([{}, {}]);
    },
  },
  'the program closes what an exit that rests has kept from a stop loss, though the price is back': {
    settings: { open_order_type: 'Market Protection', limit_price: 1, sl_broker: 1 },
    happens: async (play) => {
      await guardAtBroker(play, 1);
      await restExit(play);
      await pass(10_000);
      play.moveTo(24_560);
      await pass(400);
      play.moveTo(24_515);
      await pass(6000);
      expect(play.holdings()).toEqual([{}, {}]);
    },
  },
  'the program carries out at once a stop loss that gives way at the broker to an exit that rests': {
    settings: { open_order_type: 'Market Protection', limit_price: 1, sl_broker: 1 },
    happens: async (play) => {
      await guardAtBroker(play, 1);
      await restExit(play, HELD);
      await pass(10_000);
      expect(isGuarded(play)).toBe(false);
      play.moveTo(24_560);
      await pass(1500);
      expect(play.holdings()).toEqual([{}, {}]);
    },
  },
  'the program carries out a stop loss at once also where the exit of another level rests': {
    settings: { open_order_type: 'Market Protection', limit_price: 1, sl_broker: 1 },
    happens: async (play) => {
      await guardAtBroker(play, 1);
      play.beforeNextOrder(PRIMARY, () => play.moveTo(24_515));
      setLevel(play, { level: 'scheduled exit', option: CE, part: 1 });
      await pass(15_000);
      expect(play.holdings()).toEqual([{ [CE]: -HELD * LOT }, { [CE]: -HELD * LOT }]);
      play.moveTo(24_560);
      await pass(1500);
      expect(play.holdings()).toEqual([{}, {}]);
    },
  },
  'a stop loss stands at the broker for what he takes off an exit that rests': {
    settings: { open_order_type: 'Market Protection', limit_price: 1, sl_broker: 1 },
    happens: async (play) => {
      await guardAtBroker(play, 1);
      await restExit(play, HELD);
      await pass(10_000);
      for (const client of play.clients)
        for (const { id, status } of client.orders)
          if (status === 'open') client.modify(id, { quantity: LOT });
      await pass(10_000);
      expect(isGuarded(play)).toBe(true);
      play.moveTo(24_400);
    },
    leaves: [{ [CE]: 1 - HELD }, { [CE]: 1 - HELD }],
  },
  'a stop loss stands at the broker again once he has taken back an exit that rested': {
    settings: { open_order_type: 'Market Protection', limit_price: 1, sl_broker: 1 },
    happens: async (play) => {
      await guardAtBroker(play, 1);
      await restExit(play, HELD);
      await pass(10_000);
      await takeBackExit(play, 'Cancelled by user');
      expect(isGuarded(play)).toBe(true);
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
  'a stop loss stays at the broker beside his own limit order until that has filled': {
    settings: { sl_broker: 1 },
    happens: async (play) => {
      await guardAtBroker(play, 1);
      play.act((page) => page.buyAtLimit(symbolOf(CE), HELD * LOT, Math.round(play.price(CE) - 30)));
      await pass(15_000);
      expect(isGuarded(play)).toBe(true);
      play.moveTo(24_300);
      await pass(3000);
      expect(isGuarded(play)).toBe(false);
    },
  },
  'a stop loss that rests at all accounts is sent again where its order is cancelled': {
    settings: AT_LIMIT,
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
  'where a stop loss was to move a position unheard, he is told that nothing has been opened': {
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
      // By then the trader has been told what a reconcile would open.
      await pass(40_000);
      play.act((page) => page.reconcile());
      await pass(5000);
      expect(play.holdings()).toEqual([{ [CE]: -HELD * LOT }, { [CE]: -HELD * LOT }]);
      await play.reload();
      passLevel(play, 'target');
    },
    leaves: [{ [CE]: -HELD / 2 }, { [CE]: -HELD / 2 }],
  },
  'he can take back an exit by hand that rests, though a stop loss has closed its own part since': {
    settings: AT_LIMIT,
    happens: async (play) => {
      setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
      await pass(1000);
      // The market runs away from the limit of the next order.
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
  'a stop loss that fills lot by lot does not close what he takes back of an exit by hand': {
    holds: [{ [CE]: -2 * HELD * LOT }],
    settings: AT_LIMIT,
    happens: async (play) => {
      setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
      await pass(1000);
      play.beforeNextOrder(PRIMARY, () => play.moveTo(24_515));
      play.act((page) => page.exit(symbolOf(CE), 2 * LOT));
      await pass(8000);
      const ends = [PRIMARY, FAMILY].map((account) => play.refuse(account, [CE], 'cuts short'));
      passLevel(play, 'stop loss');
      await pass(4000);
      for (const account of [PRIMARY, FAMILY]) play.cancelOrders(account, CE);
      for (const end of ends) end();
      await pass(20_000);
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
  'he can take back an exit by hand that rests where the family trades alone': {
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
  'he can take back an exit by hand that rests though the answers are late': {
    settings: AT_LIMIT,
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
  'he can take back an exit by hand at the family first, which has refused the stop loss': {
    settings: AT_LIMIT,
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
  'he can take back an exit by hand though a stop order has closed its own part since': {
    settings: { open_order_type: 'Market Protection', limit_price: 1, sl_broker: 1 },
    happens: async (play) => {
      await restBesideStop(play);
      await fillStopAlone(play);
      await takeBackExit(play, 'Cancelled by user');
    },
    leaves: [{ [CE]: -2 }, { [CE]: -2 }],
  },
  'he can take back an exit by hand at the primary first though a stop order has closed its own part': {
    settings: { open_order_type: 'Market Protection', limit_price: 1, sl_broker: 1 },
    happens: async (play) => {
      await restBesideStop(play);
      await fillStopAlone(play);
      for (const account of [PRIMARY, FAMILY]) {
        play.cancelOrders(account, CE);
        await pass(10_000);
      }
    },
    leaves: [{ [CE]: -2 }, { [CE]: -2 }],
  },
  'he can take back an exit by hand at the family that refuses its copy of the stop order': {
    settings: { open_order_type: 'Market Protection', limit_price: 1, sl_broker: 1 },
    happens: async (play) => {
      await restBesideStop(play);
      const end = play.refuse(FAMILY, [CE]);
      await fillStopAlone(play);
      play.cancelOrders(FAMILY, CE);
      await pass(5000);
      end();
      await pass(10_000);
      play.cancelOrders(PRIMARY, CE);
    },
    leaves: [{ [CE]: -2 }, { [CE]: -2 }],
  },
  'where he takes back an exit by hand at the family alone, that follows the primary’s': {
    settings: { open_order_type: 'Market Protection', limit_price: 1, sl_broker: 1 },
    happens: async (play) => {
      await restBesideStop(play);
      await fillStopAlone(play);
      play.cancelOrders(FAMILY, CE);
      await pass(10_000);
      play.moveTo(24_400);
    },
  },
  'where the price leaps past a stop order and his exit, the stop loss closes its part beside that': {
    settings: { open_order_type: 'Market Protection', limit_price: 1, sl_broker: 1 },
    happens: async (play) => {
      await restBesideStop(play);
      play.moveTo(24_560);
      await pass(10_000);
      expect(play.holdings()).toEqual([{ [CE]: -2 * LOT }, { [CE]: -2 * LOT }]);
      play.moveTo(24_400);
    },
  },
});
