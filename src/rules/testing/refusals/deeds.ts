import { expect } from 'vitest';
import type { UserSettings } from '../../../model';
import { pass } from '../common/pageLife';
import { LOT, REJECTED_AFTER_MS, type Refusing, symbolOf } from '../scenes/brokers';
import { type LevelPart, passLevel, setLevel } from '../scenes/levels';
import type { LevelKind } from '../scenes/program';
import type { Scene } from '../scenes/scene';
import { cancelScheduledExit } from '../scheduleExit';

export const [CE, PE, HEDGE] = ['CE 24500', 'PE 24500', 'PE 24300'];
/** Of the accounts. All sizes are lots of the primary: what another holds is divided by its multiplier. */
export const MULTIPLIERS = [1, 1, 2];
/** What the primary has sold of each half of a straddle. */
export const HELD = 8;
/** The stop order at a broker has so long to fill before the program's exit leaves, with some time to spare. */
export const STOP_ORDER_MS = 4500;

/** An account's position in one option, in the moment of the trader's deed. */
interface Facts {
  /** What its level is to leave of it. */
  due: number;
  /** Less what the broker has taken to close. */
  held: number;
  isRefused: boolean;
  /** Its broker has taken the exit, which rests at its limit. */
  isResting: boolean;
  /** Or has been until then. */
  wasRefused: boolean;
}
export interface Position extends Facts {
  option: string;
  account: number;
  /** It takes no orders of the program's: the family trades alone. */
  isIdle: boolean;
  /** The same option at the primary. */
  primary: Facts;
}
export const owes = ({ held, due }: Facts) => held > due;

/** What is drawn for a deed. */
interface Choices {
  level: LevelKind;
  part: Exclude<LevelPart, 'Away'>;
  /** How long after the first order, in milliseconds. */
  at: number;
  lots: number;
  troubles: readonly ({ way: Refusing } | undefined)[];
  /** The share that the new level closes. */
  newPart: Exclude<LevelPart, 'Away'>;
  /** The share that the next level closes, where the settings give what is left another one. */
  nextPart?: Exclude<LevelPart, 'Away'>;
  /** The account whose broker he goes to. */
  other: number;
  isFamilyOnly: boolean;
  isDirectCopy: boolean;
  /** The account whose orders rest. */
  resting?: { account: number };
  /** The page ends a while after the deed. */
  reload?: object;
  own: Pick<UserSettings, 'sell_multiplier'>;
}

/** What more can be drawn for a scene: exits that rest, brokers that take so many orders, paper, and a scheduled exit. */
export const twists = ['resting', 'limit', 'paper', 'schedule'] as const;

interface Deed {
  /** What it does not go with. */
  except?: readonly (typeof twists)[number][];
  /** The levels that it goes with; any, where there are none. */
  of?: readonly LevelKind[];
  /** It closes nothing at the primary by hand: it goes with a slow lane, and with a primary that takes no orders. */
  isPlain?: true;
  /** It goes only with a next level. */
  isOfNext?: true;
  isOvernight?: true;
  /** In the end all accounts hold their share of what the primary holds, whatever was refused. */
  isAlike?: true;
  /** It is drawn with dice of its own: the scenes that CI runs stay as they were. */
  isLater?: true;
  do(scene: Scene, choices: Choices): unknown;
  /** What it leaves of a position in the end. */
  leaves(position: Position, choices: Choices): number;
}
export const closes = (level: LevelKind, option: string) =>
  option === CE || (option === PE && (level === 'MTM limit' || level === 'scheduled exit'));

/** Of an exit that ends before the primary has paid, each account keeps what it has not closed yet. */
const whereItEnds = ({ due, held, primary }: Position) => (owes(primary) ? held : due);

/** It pays what the account owes. The family copies what the primary trades there. */
const closesAtBroker = (lotsOf: (choices: Choices) => number): Deed => ({
  isPlain: true,
  except: ['paper'],
  do: ({ closeAtBroker, bought }, choices) => {
    const { other, resting } = choices;
    const lot = MULTIPLIERS[other]! * LOT;
    // An exit that rests gives way to him. Beside one that is about to fill he closes what that leaves: both would fill.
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
  // What opens is given up after three tries.
  'buys a hedge': {
    isPlain: true,
    isAlike: true,
    except: ['limit', 'paper'],
    do: async ({ act, clients, bought }, { isFamilyOnly, isDirectCopy, resting }) => {
      act((page) => page.buy(symbolOf(HEDGE), 2 * LOT));
      // No repeat of a refused exit goes before it.
      await pass(3000);
      // Whoever copies fills waits for them, where there are any.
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
    // Where exits rest his sale does so as well, and the price may leave it behind.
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
      // What his brokers still have to tell comes in the evening.
      sleepUntil('2026-08-10T15:35');
      await pass(10_000);
      sleepUntil('2026-08-11T09:20');
    },
    leaves: (position, { level }) => (level === 'scheduled exit' ? whereItEnds(position) : position.due),
  },
  'closes a part at a broker': closesAtBroker(({ lots }) => lots),
  'closes it at a broker': { ...closesAtBroker(() => HELD), isLater: true },
  // Where the primary refuses it, it is not tried again there, and no copy closes more than the level. One that is cut short
  // there has been copied by then, and so has one beside an exit that the broker has not rejected yet.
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
  // What is refused is tried again at the family alone, once the primary has closed.
  'exits all': {
    do: ({ act }) => act((page) => page.exitAll()),
    leaves: ({ due, isRefused, primary }, { isDirectCopy }) =>
      primary.isRefused && (isRefused || isDirectCopy) ? due : 0,
  },
  // The new level acts for all, and those that have paid the old one follow the primary. Where it is the next one that he
  // moves, the first is owed as before, and the new one closes its share of what that leaves.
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
  // Of an exit that rests the order book decides.
  'takes the level away': {
    except: ['resting'],
    of: ['stop loss', 'target', 'spot level'],
    do: ({ act }, { level, part }) =>
      level === 'scheduled exit'
        ? act(() => cancelScheduledExit(part * 100))
        : act((page) => page.setLevel(level, symbolOf(CE), null, '')),
    leaves: whereItEnds,
  },
  // Nobody closes at a loss.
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
