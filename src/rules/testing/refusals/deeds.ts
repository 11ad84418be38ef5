import { expect } from 'vitest';
import type { UserSettings } from '../../../model';
import { pass } from '../common/pageLife';
import { LOT, REJECTED_AFTER_MS, type Refusing, symbolOf } from '../scenes/brokers';
import { type LevelPart, passLevel, setLevel } from '../scenes/levels';
import type { LevelKind } from '../scenes/program';
import type { Scene } from '../scenes/scene';
import { cancelScheduledExit } from '../scheduleExit';

export const [CE, PE, HEDGE] = ['CE 24500', 'PE 24500', 'PE 24300'];
/** All sizes here are lots of the primary: what another account holds is divided by its multiplier. */
export const MULTIPLIERS = [1, 1, 2];
/** How many lots the primary has sold of each half of a straddle. */
export const HELD = 8;
/** How long a stop order at the broker has to fill before the program's exit leaves, with some time to spare. */
export const STOP_ORDER_MS = 4500;

/** An account's position in one option, in the moment of the trader's deed. */
interface Facts {
  /** What the level has to leave of the position. */
  due: number;
  /** What the account holds, less what its broker has already taken to close. */
  held: number;
  isRefused: boolean;
  /** The broker has taken the exit, which rests at its limit. */
  isResting: boolean;
  /** The broker refuses exits of the option, or has refused them until now. */
  wasRefused: boolean;
}
export interface Position extends Facts {
  option: string;
  account: number;
  /** The account takes no orders of the program's, because the family trades alone. */
  isIdle: boolean;
  /** The same option at the primary. */
  primary: Facts;
}
export const owes = ({ held, due }: Facts) => held > due;

/** What is drawn for a deed. */
interface Choices {
  level: LevelKind;
  part: Exclude<LevelPart, 'Away'>;
  /** How long after the first order the deed happens, in milliseconds. */
  at: number;
  lots: number;
  troubles: readonly ({ way: Refusing } | undefined)[];
  /** The share that the new level closes. */
  newPart: Exclude<LevelPart, 'Away'>;
  /** The share that the next level closes, if the settings give one to what is left. */
  nextPart?: Exclude<LevelPart, 'Away'>;
  /** The account at whose broker the trader closes something himself. */
  other: number;
  isFamilyOnly: boolean;
  isDirectCopy: boolean;
  /** The account whose orders rest. */
  resting?: { account: number };
  /** The page ends a while after the deed. */
  reload?: object;
  own: Pick<UserSettings, 'sell_multiplier'>;
}

/** What else a scene may have: exits that rest, brokers that take few orders a second, paper, or a scheduled exit. */
export const twists = ['resting', 'limit', 'paper', 'schedule'] as const;

interface Deed {
  /** Twists that the deed cannot be combined with. */
  except?: readonly (typeof twists)[number][];
  /** The levels that the deed can be combined with; without this, any. */
  of?: readonly LevelKind[];
  /** The deed closes nothing at the primary by hand, and fits a slow lane and a primary that takes no orders. */
  isPlain?: true;
  /** The deed needs a next level. */
  isOfNext?: true;
  isOvernight?: true;
  /** In the end all accounts hold their share of what the primary holds, whatever was refused. */
  isAlike?: true;
  /** The deed is drawn with dice of its own, so that the scenes that CI runs stay as they were. */
  isLater?: true;
  do(scene: Scene, choices: Choices): unknown;
  /** What the deed leaves of a position in the end. */
  leaves(position: Position, choices: Choices): number;
}
export const closes = (level: LevelKind, option: string) =>
  option === CE || (option === PE && (level === 'MTM limit' || level === 'scheduled exit'));

/** If an exit ends before the primary has paid its debt, each account keeps what it has not closed yet. */
const whereItEnds = ({ due, held, primary }: Position) => (owes(primary) ? held : due);

/** Such a trade pays what the account owes. The family copies what is traded at the primary's broker. */
const closesAtBroker = (lotsOf: (choices: Choices) => number): Deed => ({
  isPlain: true,
  except: ['paper'],
  do: ({ closeAtBroker, bought }, choices) => {
    const { other, resting } = choices;
    const lot = MULTIPLIERS[other]! * LOT;
    // A resting exit gives way to the trader. Beside one that is about to fill he closes the rest: both would fill.
    const taken = resting?.account === other ? 0 : bought(other, CE);
    closeAtBroker(other, CE, Math.min(lotsOf(choices) * lot, HELD * lot - taken));
  },
  leaves: ({ due, held, option, account, primary }, choices) => {
    const { other } = choices;
    if (option !== CE || (other !== 0 && other !== account)) return due;
    const before = other === 0 ? primary.held : held;
    return Math.min(due, Math.max(0, before - lotsOf(choices)));
  },
});

export const deeds: Record<string, Deed> = {
  'lets it go on': {
    isPlain: true,
    isAlike: true,
    do: () => {},
    leaves: (position, { level, reload }) =>
      level === 'scheduled exit' && reload ? whereItEnds(position) : position.due,
  },
  // An order that opens something is given up after three tries, so the hedge needs brokers that take it.
  'buys a hedge': {
    isPlain: true,
    isAlike: true,
    except: ['limit', 'paper'],
    do: async ({ act, clients, bought }, { isFamilyOnly, isDirectCopy, resting }) => {
      act((page) => page.buy(symbolOf(HEDGE), 2 * LOT));
      // No repeat of a refused exit may leave before the hedge.
      await pass(3000);
      // Accounts that copy the primary's fills buy nothing while the primary's order rests.
      const isAlone = isDirectCopy && !isFamilyOnly && resting?.account === 0;
      const copying = isAlone ? [0] : [...clients.keys()].slice(+isFamilyOnly);
      const isBought = copying.every((account) => bought(account, HEDGE) > 0);
      expect(isBought, 'the hedge is bought at once').toBe(true);
    },
    leaves: ({ due, option, isIdle }) => (option === HEDGE && !isIdle ? -2 : due),
  },
  'sells more': {
    isPlain: true,
    isAlike: true,
    // Where exits rest, the trader's sale rests as well, and the price may move away from it.
    except: ['limit', 'paper', 'resting'],
    do: ({ act }) => act((page) => page.sell(symbolOf(CE), 2 * LOT)),
    leaves: ({ due, option, isIdle }, { own }) =>
      option === CE && !isIdle ? due + 2 * Number(own.sell_multiplier ?? 1) : due,
  },
  'goes home until the next morning': {
    isPlain: true,
    isAlike: true,
    isOvernight: true,
    except: ['paper'],
    do: ({ nextMorning }) => nextMorning(),
    leaves: (position, { level }) => (level === 'scheduled exit' ? whereItEnds(position) : position.due),
  },
  'leaves the page open over night': {
    isPlain: true,
    isAlike: true,
    isLater: true,
    isOvernight: true,
    except: ['paper'],
    do: async ({ sleepUntil }) => {
      // Whatever the brokers still have to tell arrives in the evening.
      sleepUntil('2026-08-10T15:35');
      await pass(10_000);
      sleepUntil('2026-08-11T09:20');
    },
    leaves: (position, { level }) => (level === 'scheduled exit' ? whereItEnds(position) : position.due),
  },
  'closes a part at a broker': closesAtBroker(({ lots }) => lots),
  'closes it at a broker': { ...closesAtBroker(() => HELD), isLater: true },
  // If the primary refuses this order, nobody repeats it there, and no copy closes more than the level does. An order
  // that is cut short there has been copied by then, and so has one that precedes the refusal of the level's exit.
  'closes a part': {
    do: ({ act }, { lots }) => act((page) => page.exit(symbolOf(CE), lots * LOT)),
    leaves: ({ due, option, isRefused, primary }, { lots, troubles, at, isDirectCopy }) => {
      const isOnTop = troubles[0]?.way === 'rejects late' && at < REJECTED_AFTER_MS;
      if (option === CE && isOnTop && !isRefused && !isDirectCopy) return Math.max(0, due - lots);
      const isCutShort = troubles[0]?.way === 'cuts short' && !isDirectCopy;
      const isCopied = !primary.isRefused || (!isRefused && isCutShort);
      return option === CE && isCopied ? Math.min(due, Math.max(0, primary.held - lots)) : due;
    },
  },
  // A refused exit by hand is tried again at the family alone, once the primary has closed.
  'exits all': {
    do: ({ act }) => act((page) => page.exitAll()),
    leaves: ({ due, isRefused, primary }, { isDirectCopy }) =>
      primary.isRefused && (isRefused || isDirectCopy) ? due : 0,
  },
  // The new level acts at all accounts, and those that have paid the old exit follow the primary. If the trader moves
  // the next level, the first exit is still owed, and the new level closes its share of what that exit leaves.
  'moves the level': {
    except: ['schedule'],
    do: async (play, { level, newPart }) => {
      setLevel(play, { level, option: CE, part: newPart });
      await pass(2000);
      passLevel(play, level, 2);
    },
    leaves: ({ due, held, option, primary }, { newPart, nextPart, level }) => {
      if (!closes(level, option)) return due;
      if (nextPart) return due * (1 - newPart);
      const left = primary.held * (1 - newPart);
      return owes(primary) ? Math.min(held, left) : left;
    },
  },
  'sees the next level passed': {
    isOfNext: true,
    isAlike: true,
    do: (play, { level }) => passLevel(play, level, 2),
    leaves: ({ due, option }, { nextPart = 0 }) => (option === CE ? due * (1 - nextPart) : due),
  },
  // Whether a resting exit ends is decided in the order book, not by its level.
  'takes the level away': {
    except: ['resting'],
    of: ['stop loss', 'target', 'spot level'],
    do: ({ act }, { level, part }) =>
      level === 'scheduled exit'
        ? act(() => cancelScheduledExit(part * 100))
        : act((page) => page.setLevel(level, symbolOf(CE), null, '')),
    leaves: whereItEnds,
  },
  // Once the price has gone back, a target's exit would close at a loss, so it ends.
  'sees the price go back': {
    except: ['resting', 'schedule'],
    of: ['target'],
    do: ({ moveTo }) => moveTo(24_500),
    leaves: whereItEnds,
  },
  'sees the price go and come': {
    isAlike: true,
    except: ['schedule'],
    of: ['target'],
    do: async (play) => {
      play.moveTo(24_500);
      await pass(8000);
      passLevel(play, 'target');
    },
    leaves: ({ due }) => due,
  },
};
