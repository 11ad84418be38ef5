// @vitest-environment jsdom
// A broker refuses an exit, lets it rest or fills it unheard, and something else happens meanwhile. Each of these
// moments has once left an account open in silence, closed what should have stayed, or opened something twice.
import { expect, vi } from 'vitest';
import { diceFor } from './testing/common/dice';
import { prepareDays } from './testing/common/page';
import { pass } from './testing/common/pageLife';
import { LOT, symbolOf, waysToRefuse } from './testing/scenes/brokers';
import { passLevel, setLevel } from './testing/scenes/levels';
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
import { scene } from './testing/scenes/scene';
import { scheduleExit } from './testing/scheduleExit';

await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));

prepareDays();
playMoments({
  'a stop loss acts at once though the next login of the primary has been put off': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'xts', multiplier: 1 }],
    happens: async (play) => {
      const end = play.fail(PRIMARY, { kind: 'refuse', on: /user\/session|hostlookup/, status: 503 });
      await play.reload();
      setLevel(play, { level: 'stop loss', option: CE, part: 1 });
      await pass(8000);
      end();
      // A login would end the session with which the page trades, and its answer would not come.
      play.fail(PRIMARY, { kind: 'late', on: /user\/session/, delay: 60_000 });
      await pass(10_000);
      passLevel(play, 'stop loss');
    },
  },
  'a family account buys a lot of the hedge also where its share is less': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'Zerodha', multiplier: 0.5 }],
    settings: { is_hedge: 1, hedge_interval: 4, sell_multiplier: 2 },
    holds: [{}],
    happens: async ({ act }) => act((page) => page.sell(symbolOf(CE), LOT)),
    leaves: [
      { 'CE 24700': 1, [CE]: -2 },
      { 'CE 24700': 1, [CE]: -1 },
    ],
  },
  'what a limit cuts of a sale gets no hedge': {
    settings: { is_hedge: 1, hedge_interval: 4, buy_multiplier: 2, max_nifty_qty: (HELD + 2) * LOT },
    happens: async ({ act }) => act((page) => page.sell(symbolOf(CE), 3 * LOT)),
    leaves: [
      { 'CE 24700': 4, [CE]: -HELD - 2 },
      { 'CE 24700': 4, [CE]: -HELD - 2 },
    ],
  },
  'the trader hears which hedge his own limit leaves out': {
    settings: { is_hedge: 1, nifty_hedge_roundoff: 500, max_nifty_qty: 6 * LOT },
    holds: [{ [CE]: -LOT, 'CE 25000': 5 * LOT }],
    happens: async (play) => {
      const hasHeard = play.listen();
      play.act((page) => page.sell(symbolOf(CE), 3 * LOT));
      await pass(3000);
      expect(hasHeard('PRIMARY', 'CE 25000')).toBe(true);
      expect(hasHeard('FAMILY1', 'CE 25000')).toBe(true);
    },
    leaves: [
      { [CE]: -4, 'CE 25000': 6 },
      { [CE]: -4, 'CE 25000': 6 },
    ],
  },
  'on paper, too, what a limit cuts of a sale gets no hedge': {
    accounts: [{ brokerName: 'xts' }],
    settings: { is_hedge: 1, hedge_interval: 4, sell_multiplier: 2, max_nifty_qty: 6 * LOT },
    isPaper: true,
    holds: [{ [NEXT]: -LOT }],
    happens: async ({ act }) => act((page) => page.sell(symbolOf(CE), 4 * LOT)),
    leaves: [{ 'CE 24700': 3, 'CE 24750': 1, [CE]: -6, [NEXT]: -2 }],
  },
  'on paper a sale gets its hedge also where the option chain does not reach': {
    accounts: [{ brokerName: 'xts' }],
    settings: { is_hedge: 1, hedge_interval: 15 },
    isPaper: true,
    holds: [{ [CE]: -LOT }],
    happens: async ({ act }) => act((page) => page.sell(symbolOf(NEXT), LOT)),
    leaves: [{ 'CE 25250': 1, 'CE 25300': 1, [CE]: -1, [NEXT]: -1 }],
  },
  'a timed entry buys no hedge for what his own limit refuses to sell': {
    settings: { is_hedge: 1, max_strike: 2 },
    holds: [{}],
    happens: async (play) => {
      const hasRead = play.listen();
      play.act((page) => page.sellAt('10:00:30 AM', LOT));
      await pass(30_000);
      expect(hasRead('exceeds your allowed max strike')).toBe(true);
    },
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
  'of what he sells, and the primary alone refuses, whoever holds it is named': {
    happens: async (play) => {
      play.fail(PRIMARY, { kind: 'refuse', on: /POST .*orders/ });
      play.act((page) => page.sell(symbolOf(NEXT), LOT));
      await pass(10_000);
      expect(play.names(FAMILY, NEXT), 'no stop loss watches it').toBe(true);
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD, [NEXT]: -1 }],
  },
  'who holds alone what the primary has refused is still named after a reload': {
    happens: async (play) => {
      const end = play.fail(PRIMARY, { kind: 'refuse', on: /POST .*orders/ });
      play.act((page) => page.sell(symbolOf(NEXT), LOT));
      await pass(60_000);
      end();
      await play.reload();
      await pass(10_000);
      expect(play.names(FAMILY, NEXT), 'no stop loss watches it').toBe(true);
      play.closeAtBroker(FAMILY, NEXT, LOT);
      await pass(10_000);
      expect(play.names(FAMILY, NEXT), 'it is closed').toBe(false);
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
  'who holds alone the copy of what the primary refuses, at another strike, is named with that strike': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'Zerodha', multiplier: 1, copy_to: 1 }],
    holds: [{}],
    happens: async (play) => {
      play.fail(PRIMARY, { kind: 'refuse', on: /POST .*orders/ });
      play.act((page) => page.sell(symbolOf(CE), LOT));
      await pass(10_000);
      expect([NEXT, CE].map((option) => play.names(FAMILY, option))).toEqual([true, false]);
    },
    leaves: [{}, { [NEXT]: -1 }],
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
  'of what he exits in vain, the rest is named once a stop loss for half has closed its own': {
    happens: async (play) => {
      const endAtFamily = play.refuse(FAMILY, [CE], 'rejects');
      const end = await refuseLevel(play, PRIMARY, { part: 0.5 });
      play.act((page) => page.exit(symbolOf(CE), HELD * LOT));
      await pass(15_000);
      end();
      endAtFamily();
      await pass(15_000);
      expect([PRIMARY, FAMILY].map((account) => play.names(account, CE))).toEqual([true, true]);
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
      // By then storage has the level as it was first set.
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
  'what its market does not fill at once is corrected ever less often': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'xts', multiplier: 1 }],
    settings: {
      ...{ autoReconcile: 1, reconcileAfter: 5 },
      ...{ time_in_force: 'IOC', open_order_type: 'Market Protection', limit_price: 1 },
    },
    happens: async (play) => {
      play.closeAtBroker(FAMILY, CE, HELD * LOT);
      await pass(60_000);
      expect(play.asked[FAMILY]!.length).toBeLessThan(6);
    },
    leaves: [{ [CE]: -HELD }, {}],
  },
  'the trader hears of a bought leg that "IOC" leaves unfilled, and not of one that he fills': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'xts', multiplier: 1 }],
    settings: { time_in_force: 'IOC' },
    fillsAtOnce: true,
    happens: async (play) => {
      const hasHeard = play.listen();
      play.act((page) => page.buyAtLimit(symbolOf('CE 24700'), LOT, 900));
      await pass(3000);
      expect(hasHeard()).toBe(false);
      play.act((page) => page.buyAtLimit(symbolOf('CE 24700'), LOT, 1));
      await pass(3000);
      expect(hasHeard('PRIMARY', 'CE 24700', 'not filled at once')).toBe(true);
    },
    leaves: [
      { [CE]: -HELD, 'CE 24700': 1 },
      { [CE]: -HELD, 'CE 24700': 1 },
    ],
  },
  'the trader hears of each hedge that an account does not get': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'Upstox', multiplier: 1 }],
    settings: { is_hedge: 1, hedge_interval: 4 },
    holds: [{}],
    happens: async (play) => {
      const hedges = ['CE 24700', 'PE 24300'];
      for (const way of waysToRefuse) {
        const ends = [PRIMARY, FAMILY].map((account) => play.refuse(account, hedges, way));
        const hasHeard = play.listen();
        for (const option of [CE, 'PE 24500']) play.act((page) => page.sell(symbolOf(option), LOT));
        await pass(5000);
        const unnamedAt = (account: string) => hedges.filter((hedge) => !hasHeard(account, hedge));
        expect(['PRIMARY', 'FAMILY1'].flatMap(unnamedAt), way).toEqual([]);
        for (const end of ends) end();
      }
    },
    leaves: [
      { [CE]: -3, 'PE 24500': -3 },
      { [CE]: -3, 'PE 24500': -3 },
    ],
  },
  'a reconcile by hand opens nothing that the primary is still to close, and no notice advises one': {
    happens: async (play) => {
      const end = await refuseLevel(play, PRIMARY);
      // By then the exit is between two tries.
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
  'a stop loss that fills at the broker while the order line is lost closes at the family too': {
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
  'a stop loss that fills at the broker closes at the family too though the trade book cannot be read': {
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
  'the late copy of a stop loss leaves alone what has been opened anew since the family was closed': {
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
  'the late copy of a stop loss closes what the family holds though the primary has opened anew': {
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
  'of a stop loss at the broker that has filled in part before, the rest is copied whole': {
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
  'what a small account has been refused is closed once, though the next exit closes it as well': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'Zerodha', multiplier: 0.5 }],
    holds: [{ [CE]: -HELD * LOT }, { [CE]: (-HELD / 2) * LOT }],
    happens: async (play) => {
      const end = play.refuse(FAMILY, [CE]);
      play.act((page) => page.exitShare(0.5));
      await pass(1000);
      end();
      play.act((page) => page.exitShare(0.5));
      await pass(10_000);
    },
    leaves: [{ [CE]: -1 }, { [CE]: -1 }],
  },
  'what the family has refused is closed there though he sells as much anew at once, and it copies fills': {
    accounts: [
      { brokerName: 'xts', isDirectCopy: 1 },
      { brokerName: 'Zerodha', multiplier: 1 },
    ],
    happens: async (play) => {
      const end = play.refuse(FAMILY, [CE]);
      play.act((page) => page.exit(symbolOf(CE), 2 * LOT));
      await pass(3000);
      play.act((page) => page.sell(symbolOf(CE), 2 * LOT));
      await pass(9000);
      end();
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
});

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
    // What the trader sells at his broker meanwhile takes the last room under the limit.
    play.trade(PRIMARY, CE, -LOT);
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
  'an exit of everything on paper asks for no option that has expired, as nobody can close it',
  { ...onPaper, time: '2026-08-11T15:00' },
  async (play) => {
    await play.nextMorning('2026-08-12T09:20', () => vi.spyOn(play.market, 'price').mockReturnValue(0));
    await pass(3000);
    const hasRead = play.listen();
    play.act((page) => page.exitAll());
    await pass(5000);
    expect([hasRead(CE), hasRead('No positions to exit')]).toEqual([false, true]);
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
    expect(play.standing().filter((text) => text.includes('scheduled exits have ended'))).toEqual([]);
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

scene(
  'a paper exit that is carried out after its page has ended is not sent again',
  onPaper,
  async (play) => {
    setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
    await pass(1000);
    play.failPaperOrders({ kind: 'slow', delay: 3000, times: 1 });
    passLevel(play, 'stop loss');
    await pass(1000);
    await play.reload();
    await pass(20_000);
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
  // The next try of the stop loss is due while the trader's exit has no answer yet.
  await pass(8000);
  play.act((page) => page.exit(symbolOf(CE), LOT));
  await pass(1700);
  end();
  await pass(30_000);
  expect(play.holdings()).toEqual([{ [CE]: (-HELD / 2) * LOT }]);
});

scene(
  'what a refused exit of everything leaves open on paper is named, though a refused target closes a part of it',
  onPaper,
  async (play) => {
    const end = play.refuse(PRIMARY, [CE]);
    setLevel(play, { level: 'target', option: CE, part: 0.5 });
    await pass(1000);
    passLevel(play, 'target');
    await pass(3000);
    play.failPaperOrders({ kind: 'late', delay: 600 });
    await pass(11_800);
    play.act((page) => page.exitAll());
    await pass(12_600);
    end();
    await pass(20_000, () => play.holdings()[PRIMARY]![CE] === (-HELD / 2) * LOT);
    await pass(5000);
    expect(play.holdings()).toEqual([{ [CE]: (-HELD / 2) * LOT }]);
    expect(play.names(PRIMARY, CE)).toBe(true);
    play.act((page) => page.exitAll());
    await pass(5000);
    expect(play.standing(), 'once it is closed').toEqual([]);
  },
);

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
  'so it is at an account whose broker lists a closed position no more, and nothing says that this is still open',
  {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'Upstox', multiplier: 1 }],
    holds: [{ [CE]: -HELD * LOT, [NEXT]: -LOT }],
    habit: { name: 'list only what is held', dice: diceFor('habits', 1) },
  },
  async (play) => {
    play.act((page) => page.buyAtLimit(symbolOf(CE), LOT, 60));
    await pass(3000);
    play.act((page) => page.exit(symbolOf(CE), HELD * LOT));
    await pass(5000);
    expect(play.names(FAMILY, CE)).toBe(true);
    for (const account of [PRIMARY, FAMILY]) play.cancelOrders(account, CE);
    await pass(40_000);
    expect(play.standing()).toEqual([]);
  },
);

scene(
  'an order that fails while the page reloads is named, though the positions of another account cannot be read',
  { accounts: [{ brokerName: 'xts' }, { brokerName: 'Zerodha', multiplier: 1 }], holds: [{}] },
  async (play) => {
    const primary = play.clients[PRIMARY]!;
    for (const account of [PRIMARY, FAMILY]) play.rest(account);
    play.act((page) => page.sell(symbolOf(CE), LOT));
    await pass(1000);
    play.fail(FAMILY, { kind: 'refuse', on: 'position', status: 500 });
    const reloading = play.reload();
    primary.reject(primary.orders[0]!.id, 'RMS: margin exceeds');
    await reloading;
    await pass(30_000, () => play.names(PRIMARY, CE));
    expect(play.names(PRIMARY, CE)).toBe(true);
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

for (const [outcome, left] of [
  ['is rejected', HELD / 2],
  ['fills', HELD / 4],
] as const)
  scene(
    `a level that he moves closes its share of what the old one leaves, whose last order ${outcome} after that`,
    {
      accounts: [{ brokerName: 'xts' }, { brokerName: 'Zerodha', multiplier: 1 }],
      holds: [{ [CE]: -HELD * LOT }],
    },
    async (play) => {
      const ends = [PRIMARY, FAMILY].map((account) =>
        outcome === 'fills' ? play.rest(account) : play.refuse(account, [CE], 'rejects late'),
      );
      for (const step of [1, 2]) {
        setLevel(play, { level: 'MTM limit', option: CE, part: 0.5 });
        await pass(1000);
        passLevel(play, 'MTM limit', step);
        await pass(500);
      }
      for (const end of ends) end();
      await pass(15_000);
      const due = { [CE]: -left * LOT };
      expect(play.holdings()).toEqual([due, due]);
    },
  );
