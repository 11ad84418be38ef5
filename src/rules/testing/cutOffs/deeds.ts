import type { UserSettings } from '../../../model';
import { pass } from '../common/pageLife';
import { LOT, symbolOf } from '../scenes/brokers';
import { type LevelPart, passLevel, setLevel } from '../scenes/levels';
import type { LevelKind } from '../scenes/program';
import type { Scene } from '../scenes/scene';

export const CE = 'CE 24500';
const [NEXT, HEDGE] = ['CE 24550', 'CE 24700'];
/** How many lots of the call each account has sold. */
export const HELD = 4;

type Lots = Record<string, number>;
export interface Deed {
  do(scene: Scene): unknown;
  /** What the deed leaves each account, in lots. None may trade beyond it, and a notice names any that falls short. */
  leaves: Lots;
  /** What the deed leaves the primary, if that is something else. */
  leavesPrimary?: Lots;
  settings?: UserSettings;
  /** The deed acts when the market falls, not when it rises. */
  isFall?: true;
  /** The deed opens something. How much, and at which strike, depends on the settings. */
  opens?: true;
  /** The deed leaves a part of the position, which the settings may give another level of this kind. */
  next?: LevelKind;
  /** What the trader does once the last page is there. */
  goesOn?(scene: Scene): unknown;
  /** The deed is drawn with dice of its own, so that the scenes that CI runs stay as they were. */
  isLater?: true;
}
const sold = (lots: number): Lots => (lots ? { [CE]: -lots } : {});
const levelDeed = (level: LevelKind, part: LevelPart): Deed => ({
  do: async (play) => {
    setLevel(play, { level, option: CE, part });
    await pass(1000);
    passLevel(play, level);
  },
  leaves: part === 'Away' ? { [NEXT]: -HELD } : sold(HELD * (1 - part)),
  ...(part === 'Away' && { opens: true }),
  ...(level === 'target' && { isFall: true }),
  ...(part === 0.5 && /stop loss|target/.test(level) && { next: level }),
});

/** An exit by hand rests at both accounts, as the market has left its limit, and is cancelled in the order books. */
const takenBack = (accounts: readonly number[], isBesideStop = false): Deed => ({
  do: async (play) => {
    if (isBesideStop) setLevel(play, { level: 'stop loss', option: CE, part: 0.5 });
    const ends = accounts.map(play.rest);
    await pass(1000);
    play.act((page) => page.exit(symbolOf(CE), 2 * LOT));
    await pass(12_000, () => accounts.every((account) => play.waiting(account, CE)));
    play.moveTo(24_515);
    for (const end of ends) end();
    await pass(3000);
    if (isBesideStop) passLevel(play, 'stop loss');
  },
  goesOn: async (play) => {
    await pass(3000);
    for (const account of accounts) {
      play.cancelOrders(account, CE);
      await pass(5000);
    }
  },
  leaves: sold(isBesideStop ? HELD / 2 : HELD),
  settings: { open_order_type: 'Market Protection', limit_price: 1 },
  isLater: true,
});

/** Each deed leaves the same, wherever a page ends. */
export const deeds: Record<string, Deed> = {
  'a stop loss': levelDeed('stop loss', 1),
  'a stop loss for half': levelDeed('stop loss', 0.5),
  'a target for half': levelDeed('target', 0.5),
  'a stop loss that moves': levelDeed('stop loss', 'Away'),
  'an MTM limit': levelDeed('MTM limit', 1),
  'an MTM limit for half': levelDeed('MTM limit', 0.5),
  'a spot level': levelDeed('spot level', 1),
  'a spot level for half': levelDeed('spot level', 0.5),
  'an exit of all': { do: ({ act }) => act((page) => page.exitAll()), leaves: {} },
  'an exit of half': { do: ({ act }) => act((page) => page.exitShare(0.5)), leaves: sold(HELD / 2) },
  'exits lot by lot': {
    do: async ({ act }) => {
      for (let count = 0; count < HELD - 1; count++) {
        act((page) => page.exit(symbolOf(CE), LOT));
        await pass(250);
      }
    },
    leaves: sold(1),
  },
  'a safe exit': {
    do: ({ act }) => act((page) => page.safeExit(2)),
    leaves: {},
    leavesPrimary: sold(HELD),
  },
  'a stop loss at the broker': {
    do: async (play) => {
      setLevel(play, { level: 'stop loss', option: CE, part: 1 });
      await pass(6000);
      // The stop order is limited to its price, and would rest if the market leapt beyond that.
      for (let spot = 24_505; spot <= 24_560; spot++) {
        play.moveTo(spot);
        await pass(30);
      }
    },
    leaves: {},
    settings: { sl_broker: 1 },
  },
  'a sale with its hedge': {
    do: ({ act }) => act((page) => page.sell(symbolOf(CE), 2 * LOT)),
    leaves: { [CE]: -HELD - 2, [HEDGE]: 2 },
    settings: { is_hedge: 1, hedge_interval: 4 },
    opens: true,
  },
  'a sale in slices': {
    do: ({ act }) => act((page) => page.sell(symbolOf(CE), 4 * LOT)),
    leaves: sold(HELD + 4),
    settings: { order_slice_lot: 1 },
    opens: true,
  },
  'a pair': {
    do: ({ act }) => act((page) => page.sellPair(4 * LOT)),
    leaves: { ...sold(HELD), 'PE 24500': -4, 'SENSEX 13AUG2026 CE 80000': -4 },
    opens: true,
  },
  'an exit that he takes back, first at the primary': takenBack([0, 1]),
  'an exit that he takes back, first at the family': takenBack([1, 0]),
  'an exit beside a stop loss for half that he takes back, first at the primary': takenBack([0, 1], true),
  'an exit beside a stop loss for half that he takes back, first at the family': takenBack([1, 0], true),
  'an exit of all beside a limit order of his own': {
    do: async (play) => {
      play.act((page) => page.buyAtLimit(symbolOf(CE), 2 * LOT, Math.round(play.price(CE) - 40)));
      await pass(12_000, () => [0, 1].every((account) => play.waiting(account, CE)));
      await pass(1000);
      play.act((page) => page.exitAll());
    },
    leaves: {},
    isLater: true,
  },
  'a move by hand': {
    do: ({ act }) => act((page) => page.move(symbolOf(CE), 'Away', HELD * LOT)),
    leaves: { [NEXT]: -HELD },
    opens: true,
  },
};
