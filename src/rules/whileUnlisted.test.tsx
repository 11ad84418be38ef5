// @vitest-environment jsdom
// A broker's list lacks a position for a while, or shows an older one in its place. The trader's stop losses stay with
// the position for which he has set them, and act on no other.
import { expect, vi } from 'vitest';
import { now } from '../model';
import { diary } from './testing/common/diary';
import { diceFor } from './testing/common/dice';
import { prepareDays } from './testing/common/page';
import { pass } from './testing/common/pageLife';
import { changeReadings } from './testing/common/weather';
import { LOT, symbolOf } from './testing/scenes/brokers';
import { passLevel, setLevel } from './testing/scenes/levels';
import { CE, FAMILY, HELD, NEXT, PRIMARY, playMoments } from './testing/scenes/moments';
import type { Scene, Setup } from './testing/scenes/scene';

await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));

const listsOnlyHeld: Partial<Setup> = {
  accounts: [{ brokerName: 'Zerodha' }, { brokerName: 'xts', multiplier: 1 }],
  holds: [{ [CE]: -HELD * LOT, [NEXT]: -LOT }],
  habit: { name: 'list only what is held', dice: diceFor('habits', 1) },
};

const guard = async (play: Scene) => {
  setLevel(play, { level: 'stop loss', option: CE, part: 1 });
  await pass(1000);
};

/** The trader sells again what he has closed today, and sets a stop loss on it. */
const guardAnew = async (play: Scene) => {
  play.act((page) => page.exit(symbolOf(CE), HELD * LOT));
  await pass(20_000);
  play.act((page) => page.sell(symbolOf(CE), HELD * LOT));
  await pass(2000);
  await guard(play);
};

/** Lets the primary's list lack these positions for this long, in milliseconds. */
const lose = (play: Scene, time: number, isLost = (_symbol: string) => true) => {
  const client = play.clients[PRIMARY]!;
  const readAll = client.readPositions.bind(client);
  const until = now() + time;
  vi.spyOn(client, 'readPositions').mockImplementation(() =>
    readAll().filter(({ contract }) => now() >= until || !isLost(contract.symbol)),
  );
};

/** Has the positions read, as any trade does. */
const readPositions = async (play: Scene) => {
  play.act((page) => page.sell(symbolOf(NEXT), LOT));
  await pass(3000);
};

const exitFamily = ({ act }: Scene) => {
  act((page) => page.showAccount(2));
  act((page) => page.pressCell('Exit', '1', symbolOf(CE)));
};

prepareDays();
playMoments({
  'a stop loss of what he has sold anew acts once the list has that option again': {
    ...listsOnlyHeld,
    happens: async (play) => {
      await guardAnew(play);
      await pass(60_000);
      const client = play.clients[PRIMARY]!;
      const readAll = client.readPositions.bind(client);
      const readOthers = () => readAll().filter(({ contract }) => contract.symbol !== symbolOf(CE));
      const list = vi.spyOn(client, 'readPositions').mockImplementation(readOthers);
      await readPositions(play);
      passLevel(play, 'stop loss');
      await pass(3000);
      list.mockRestore();
    },
    leaves: [{ [NEXT]: -2 }, { [NEXT]: -2 }],
  },
  'the stop loss of what he has sold anew outlives a reload while the list shows that as closed': {
    happens: async (play) => {
      for (const client of play.clients) changeReadings(client, (rowsBefore) => rowsBefore(8000));
      await guardAnew(play);
      await play.reload();
      await pass(10_000);
      passLevel(play, 'stop loss');
    },
  },
  'the stop loss of what he has sold anew outlives positions that are more than a minute late': {
    lags: [62_000, 0],
    happens: async (play) => {
      await guardAnew(play);
      await pass(100_000);
      passLevel(play, 'stop loss');
    },
  },
  'what the broker itself has squared off is not closed once more': {
    ...listsOnlyHeld,
    happens: async (play) => {
      await guard(play);
      play.clients[PRIMARY]!.positions.delete(symbolOf(CE));
      await readPositions(play);
      passLevel(play, 'stop loss');
      await pass(15_000);
    },
    leaves: [{ [NEXT]: -2 }, { [NEXT]: -2 }],
  },
  'a stop loss of what was closed while no page was there leaves alone what he sells after the start': {
    ...listsOnlyHeld,
    happens: async (play) => {
      await guard(play);
      const isBack = play.reload({ gap: 3000 });
      for (const account of [PRIMARY, FAMILY]) play.trade(account, CE, HELD * LOT);
      play.moveTo(24_600);
      await isBack;
      await pass(15_000);
      play.act((page) => page.sell(symbolOf(CE), LOT));
      await pass(15_000);
    },
    leaves: [
      { [CE]: -1, [NEXT]: -1 },
      { [CE]: -1, [NEXT]: -1 },
    ],
  },
  'an exit of everything leaves though the last list was empty': {
    ...listsOnlyHeld,
    happens: async (play) => {
      lose(play, 20_000);
      await readPositions(play);
      play.act((page) => page.exitAll());
    },
  },
  'an exit by hand leaves once the list has that option again, also after it has passed for closed': {
    ...listsOnlyHeld,
    happens: async (play) => {
      lose(play, 20_000, (symbol) => symbol === symbolOf(CE));
      await readPositions(play);
      play.act((page) => page.exit(symbolOf(CE), HELD * LOT));
      await pass(20_000);
    },
    leaves: [{ [NEXT]: -2 }, { [NEXT]: -2 }],
  },
  'of two positions that the list lacks, one that comes back is closed, and one that the broker has squared off is not':
    {
      ...listsOnlyHeld,
      holds: [{ [CE]: -HELD * LOT, [NEXT]: -LOT, 'PE 24500': -LOT }],
      happens: async (play) => {
        play.clients[PRIMARY]!.positions.delete(symbolOf(CE));
        lose(play, 5000, (symbol) => symbol === symbolOf(NEXT));
        play.act((page) => page.sell(symbolOf('PE 24500'), LOT));
        await pass(3000);
        play.act((page) => page.exitAll());
        await pass(15_000);
      },
    },
  'a stop loss acts though after an empty list the positions cannot be read': {
    ...listsOnlyHeld,
    happens: async (play) => {
      await guard(play);
      lose(play, 300_000);
      await readPositions(play);
      play.fail(PRIMARY, { kind: 'refuse', on: /GET .*positions/ });
      passLevel(play, 'stop loss');
      await pass(20_000);
    },
    leaves: [{ [NEXT]: -2 }, { [NEXT]: -2 }],
  },
  'what he buys back in the option chain does not wait for the list': {
    ...listsOnlyHeld,
    happens: async (play) => {
      await pass(60_000);
      lose(play, 40_000, (symbol) => symbol === symbolOf(CE));
      await readPositions(play);
      play.act((page) => page.buy(symbolOf(CE), HELD * LOT));
      await pass(2000);
      expect(play.holdings()[PRIMARY]).toEqual({ [NEXT]: -2 * LOT });
    },
    leaves: [{ [NEXT]: -2 }, { [NEXT]: -2 }],
  },
  'what closes a position that "Day Wise" hides is none itself: no stop loss and no exit opens that again': {
    isCarried: true,
    accounts: [{ brokerName: 'xts' }, { brokerName: 'Greek', multiplier: 1 }],
    settings: { isNetWise: 0, predefined_sl: 5, sl_quantity: '1 E' },
    happens: async (play) => {
      play.act((page) => page.buy(symbolOf(CE), HELD * LOT));
      await pass(4000);
      play.moveTo(24_300);
      await pass(4000);
      await play.reload();
      play.act((page) => page.exitAll());
    },
  },
  'with "Day Wise" the family follows what he sells anew at his broker once he has closed it there': {
    isCarried: true,
    settings: { isNetWise: 0 },
    happens: async (play) => {
      for (const units of [HELD * LOT, -HELD * LOT]) {
        play.trade(PRIMARY, CE, units);
        await pass(6000);
      }
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
  'with "Day Wise" the family closes no more than he does where he keeps a part of what is hidden': {
    isCarried: true,
    settings: { isNetWise: 0 },
    happens: async (play) => {
      for (const lots of [2, -4, 4]) {
        play.trade(PRIMARY, CE, lots * LOT);
        await pass(6000);
      }
    },
    leaves: [{ [CE]: 2 - HELD }, { [CE]: 2 - HELD }],
  },
  'with "Day Wise" an exit of everything leaves alone what is hidden, also where another broker shows it': {
    isCarried: true,
    settings: { isNetWise: 0 },
    happens: async (play) => {
      play.act((page) => page.sell(symbolOf(CE), 2 * LOT));
      await pass(6000);
      play.act((page) => page.exitAll());
      await pass(6000);
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
  'with "Day Wise" he closes all that the row of a family account shows': {
    isCarried: true,
    settings: { isNetWise: 0 },
    happens: async (play) => {
      play.act((page) => page.sell(symbolOf(CE), 2 * LOT));
      await pass(6000);
      play.act((page) => page.showAccount(2));
      play.act((page) => page.pressCell('Exit', '1', symbolOf(CE)));
    },
    leaves: [{ [CE]: -HELD }, {}],
  },
  'with "Day Wise" nothing is named at a family account that the primary holds as well': {
    isCarried: true,
    settings: { isNetWise: 0 },
    happens: async (play) => {
      play.act((page) => page.buy(symbolOf(CE), 2 * LOT));
      await pass(20_000);
      expect(play.names(FAMILY, CE)).toBe(false);
    },
    leaves: [{ [CE]: 2 - HELD }, { [CE]: 2 - HELD }],
  },
  'where the primary’s broker has no "Day Wise", its exit closes what others have carried as well': {
    accounts: [{ brokerName: 'Zerodha' }, { brokerName: 'xts', multiplier: 1 }],
    isCarried: true,
    settings: { isNetWise: 0 },
    happens: async (play) => play.act((page) => page.exitAll()),
  },
  'beside a primary that takes no orders a move on a family account’s row moves what that has carried': {
    isCarried: true,
    settings: { isNetWise: 0, disable_primary: 1 },
    holds: [{}, { [CE]: -HELD * LOT }],
    happens: async ({ act }) => {
      act((page) => page.showAccount(2));
      act((page) => page.pressCell('Move Away', '1', symbolOf(CE)));
    },
    leaves: [{}, { [NEXT]: -HELD }],
  },
  'beside a primary that takes no orders an exit on a family account’s row closes all that this shows': {
    isCarried: true,
    settings: { isNetWise: 0, disable_primary: 1 },
    holds: [{}, { [CE]: -HELD * LOT }],
    happens: async (play) => {
      play.act((page) => page.sell(symbolOf(CE), 2 * LOT));
      await pass(6000);
      exitFamily(play);
      await pass(1000);
      expect(diary.text()).not.toContain('is being closed already');
    },
    leaves: [{}, {}],
  },
  'a family account is named whose broker refuses to close what it alone shows': {
    isCarried: true,
    settings: { isNetWise: 0 },
    happens: async (play) => {
      play.refuse(FAMILY, [CE]);
      exitFamily(play);
      await pass(15_000);
      expect(play.names(FAMILY, CE)).toBe(true);
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
  'an exit of what a family account alone shows outlives a reload while it waits at its broker': {
    isCarried: true,
    settings: { isNetWise: 0, open_order_type: 'Market Protection', limit_price: 1 },
    happens: async (play) => {
      const fill = play.rest(FAMILY);
      exitFamily(play);
      await pass(3000);
      await play.reload();
      await pass(15_000);
      fill();
      play.moveTo(24_490);
    },
    leaves: [{ [CE]: -HELD }, {}],
  },
  'his own stop order for what "Day Wise" hides passes for none that would open a position': {
    isCarried: true,
    settings: { isNetWise: 0 },
    happens: async (play) => {
      const { clients, market, price } = play;
      const terms = { side: 'BUY', quantity: HELD * LOT, tag: '' } as const;
      const stop = Math.round(price(CE) * 1.5);
      const contract = market.contract(symbolOf(CE))!;
      clients[FAMILY]!.place({ ...terms, contract, triggerPrice: stop, limitPrice: stop + 10 });
      await pass(5000);
      for (const deed of ['sell', 'exit'] as const) {
        play.act((page) => page[deed](symbolOf(CE), 2 * LOT));
        await pass(12_000);
      }
      expect(play.names(FAMILY, CE)).toBe(false);
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
  'what was carried stays at all accounts also where he has chosen "Day Wise" in the course of the day': {
    isCarried: true,
    happens: async (play) => {
      play.act((page) => void page.changeSettings({ isNetWise: 0 }));
      await pass(3000);
      play.act((page) => page.sell(symbolOf(CE), 2 * LOT));
      await pass(8000);
      play.act((page) => page.exitAll());
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
});
