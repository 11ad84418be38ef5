// @vitest-environment jsdom
// Brokers show late, or not at all, what has been traded, and a night or another page comes between. Each of these
// moments has once left an account open in silence, closed what should have stayed, or opened something twice.
import { expect, vi } from 'vitest';
import { diceFor } from './testing/common/dice';
import { prepareDays } from './testing/common/page';
import { pass } from './testing/common/pageLife';
import { changeReadings } from './testing/common/weather';
import { LOT, symbolOf } from './testing/scenes/brokers';
import { passLevel, setLevel } from './testing/scenes/levels';
import { CE, FAMILY, HELD, NEXT, PRIMARY, playMoments, refuseLevel } from './testing/scenes/moments';
import type { Scene, Setup } from './testing/scenes/scene';
import { scheduleExit } from './testing/scheduleExit';

await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));

/** The family's broker shows nothing of these trades before half a minute has passed. */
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
 * The trader has closed a half himself, the primary refuses a stop loss for a half of the rest, and the page stays open
 * over night. The positions of the new day come before the market opens.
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

/** The trader has sold as much again and closed that, and the page stays open over night. */
const tradeDayBefore = async (play: Scene) => {
  play.act((page) => page.sell(symbolOf(CE), HELD * LOT));
  await pass(3000);
  play.act((page) => page.exit(symbolOf(CE), HELD * LOT));
  await pass(60_000);
  play.sleepUntil('2026-08-11T09:20');
  await pass(10_000);
};

/** A lot each time. */
const buyTwice = async (play: Scene, by: 'key' | 'chain') => {
  for (let lot = 1; lot <= 2; lot++) {
    play.act((page) =>
      by === 'key' ? page.pressKey('buy', symbolOf(CE), LOT) : page.buy(symbolOf(CE), LOT),
    );
    await pass(1000);
  }
};

/** In the option chain, in lots: below 0 the trader sells. */
const click = async (play: Scene, orders: readonly number[], gap: number) => {
  for (const lots of orders) {
    play.act((page) => page[lots > 0 ? 'buy' : 'sell'](symbolOf(CE), Math.abs(lots) * LOT));
    await pass(gap);
  }
};

/** The index moves after the close, and before the opening. Then the market opens. */
const moveWhileClosed = async (play: Scene) => {
  for (const time of ['2026-08-10T15:45', '2026-08-11T09:08']) {
    play.sleepUntil(time);
    await pass(5000);
    play.moveTo(24_580);
    await pass(10_000);
  }
  play.sleepUntil('2026-08-11T09:15');
};

/** Sets an MTM limit that would be passed if what a closed position has gained no longer counted. */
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
 * The family has closed a half by a stop loss that the primary refuses. On the next page, which gets the family's
 * positions `delay` milliseconds late, the trader exits five of eight lots.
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
  'what a closed position has brought counts in the MTM all day also where no event tells of fills': {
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
  'what a closed position has brought stays in the MTM until the broker lists what he has sold since': {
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
  'a copy that comes late closes nothing once more where the primary has refused its exit first': {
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
  'what the primary owes over night is no more in the morning': {
    happens: async (play) => (await oweOverNight(play))(),
    leaves: [{ [CE]: -1 }, { [CE]: -1 }],
  },
  'what the primary owes over night is no less for the next page': {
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
  'a safe exit does not close once more what he has closed where the positions lack it for long': {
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
  'a safe exit closes as well what he has sold since, though the positions lack it for long': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'Upstox', multiplier: 1 }],
    lags: [0, 40_000],
    happens: (play) => sellAnew(play, HELD),
    leaves: [{ [CE]: -2 * HELD }, {}],
  },
  'a safe exit closes what he has sold since though he has closed and sold only a part': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'Upstox', multiplier: 1 }],
    lags: [0, 40_000],
    happens: (play) => sellAnew(play, HELD / 2),
    leaves: [{ [CE]: -1.5 * HELD }, {}],
  },
  'a safe exit closes an option that is not listed yet': {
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
  'what he has sold can be closed though the positions lack it for long': {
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
  'who has closed all that he may hold sells it anew, though the family hears of its orders late': {
    settings: { max_nifty_qty: HELD * LOT },
    holds: [{}],
    happens: async (play) => {
      play.tellLate(FAMILY, 2000);
      play.act((page) => page.sell(symbolOf(CE), HELD * LOT));
      await pass(1000);
      play.act((page) => page.exit(symbolOf(CE), HELD * LOT));
      await pass(1000);
      play.act((page) => page.sell(symbolOf(CE), HELD * LOT));
      await pass(5000);
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
  'what he has held since the morning takes up no room of all that he may hold once it is being closed': {
    settings: { max_nifty_qty: HELD * LOT },
    happens: async (play) => {
      play.tellLate(FAMILY, 3000);
      play.act((page) => page.exit(symbolOf(CE), HELD * LOT));
      await pass(1500);
      play.act((page) => page.sell(symbolOf(CE), HELD * LOT));
      await pass(8000);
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
  'a scheduled exit whose time the machine has slept through does not go out the next morning': {
    happens: async (play) => {
      play.act(() => scheduleExit(50, 1800));
      play.sleepUntil('2026-08-11T09:20');
      await pass(30_000);
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
  'he can sell again what he closed just before the night, though the page is loaded anew in the morning': {
    happens: async (play) => {
      play.act((page) => page.exit(symbolOf(CE), HELD * LOT));
      await pass(8000);
      play.sleepUntil('2026-08-11T09:08');
      await play.reload();
      play.sleepUntil('2026-08-11T09:20');
      await pass(8000);
      play.act((page) => page.sell(symbolOf(CE), HELD * LOT));
    },
    leaves: [{ [CE]: -HELD }, { [CE]: -HELD }],
  },
  'a straddle rule waits for the opening, though the index leaves its band after the close, and before it': {
    holds: [{ [CE]: -LOT, 'PE 24500': -LOT }],
    happens: async (play) => {
      play.act((page) => page.addStraddleRule(24_500, 60));
      await moveWhileClosed(play);
    },
    leaves: [
      { [NEXT]: -1, 'PE 24550': -1 },
      { [NEXT]: -1, 'PE 24550': -1 },
    ],
  },
  'a range check waits for the opening, and none of its orders is refused before': {
    holds: [{ 'CE 24600': -LOT }],
    happens: async (play) => {
      const hasRead = play.listen();
      play.act((page) => page.addRangeCheck('OTM+1', 'OTM+3'));
      await moveWhileClosed(play);
      expect(hasRead('Range Check order failed')).toBe(false);
    },
    leaves: [{ 'CE 24750': -1 }, { 'CE 24750': -1 }],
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
  'on a page that was open over night no exit is sent once more because the positions lack its fill': {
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
  'beside a primary that takes no orders an exit also reaches the account whose positions come after it': {
    accounts: [
      { brokerName: 'Kotak' },
      { brokerName: 'Zerodha', multiplier: 3 },
      { brokerName: 'xts', multiplier: 1 },
    ],
    settings: { disable_primary: 1 },
    holds: [{}, { [CE]: -12 * LOT }, { [CE]: -4 * LOT }],
    happens: async (play) => {
      play.fail(2, { kind: 'late', on: /positions/, delay: 2000 });
      await play.reload();
      await pass(500);
      play.act((page) => page.showAccount(2));
      play.act((page) => page.pressKey('buy', symbolOf(CE), 3 * LOT));
      await pass(5000);
    },
    leaves: [{}, { [CE]: -9 }, { [CE]: -3 }],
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
  'an exit that comes before the positions closes nothing once more of a refused stop loss': {
    accounts: [{ brokerName: 'Kambala' }, { brokerName: 'Zerodha', multiplier: 1 }],
    holds: [{ [CE]: -2 * HELD * LOT }],
    happens: (play) => exitUnseen(play, 500),
    leaves: [{ [CE]: -3 }, { [CE]: -3 }],
  },
  'an exit closes nothing once more where the positions come when it has waited long enough': {
    accounts: [{ brokerName: 'Kambala' }, { brokerName: 'Zerodha', multiplier: 1 }],
    holds: [{ [CE]: -2 * HELD * LOT }],
    happens: (play) => exitUnseen(play, 5000),
    leaves: [{ [CE]: -3 }, { [CE]: -3 }],
  },
  'where the family has refused the stop loss as well, its next exit does not wait for the positions': {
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
  'where the positions lack what the last page has closed, the next exit neither waits for that nor closes more':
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
  'an exit of the last page does not pass for the payment of one that is refused on this one': {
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
  'who closes by keys at a family account one half after the other closes both everywhere': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'Zerodha', multiplier: 0.5 }],
    holds: [{ [CE]: -HELD * LOT }, { [CE]: (-HELD / 2) * LOT }],
    happens: async (play) => {
      play.tellLate(FAMILY, 2500);
      play.act((page) => page.showAccount(2));
      await buyTwice(play, 'key');
    },
  },
  'who closes by a key at the primary lot by lot leaves nothing at the half of that': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'Zerodha', multiplier: 0.5 }],
    holds: [{ [CE]: -2 * LOT }, { [CE]: -LOT }],
    happens: (play) => buyTwice(play, 'key'),
  },
  'who buys back in the option chain lot by lot leaves nothing at one and a half of that': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'Zerodha', multiplier: 1.5 }],
    holds: [{ [CE]: -2 * LOT }, { [CE]: -3 * LOT }],
    happens: (play) => buyTwice(play, 'chain'),
  },
  'who sells in the option chain all that he has bought, and more at once, is short of that everywhere': {
    holds: [{ [CE]: HELD * LOT }],
    happens: (play) => click(play, [-HELD, -2], 150),
    leaves: [{ [CE]: -2 }, { [CE]: -2 }],
  },
  'what is bought for the family alone closes nothing of what the primary holds': {
    settings: { disable_primary: 1 },
    holds: [{ [CE]: -HELD * LOT }, {}],
    happens: async (play) => play.act((page) => page.buy(symbolOf(CE), HELD * LOT)),
    leaves: [{ [CE]: -HELD }, { [CE]: HELD }],
  },
  'who closes a lot in the option chain, sells anew and closes all is flat where his fills are copied': {
    accounts: [{ brokerName: 'xts', isDirectCopy: 1 }, { brokerName: 'Zerodha' }],
    weather: 'sound',
    happens: (play) => click(play, [1, -2, HELD + 1], 150),
  },
  'who sells lot by lot and buys all back turns no account round whose broker tells late of the sales': {
    accounts: [{ brokerName: 'xts' }, { brokerName: 'Zerodha', multiplier: 1.5 }],
    holds: [{}],
    happens: async (play) => {
      play.tellLate(FAMILY, 2500);
      await click(play, [-1, -1, 2], 1000);
    },
  },
});
