// Moments of a trading day in which a broker refuses, delays or forgets something: what happens, and what it leaves.
import { expect } from 'vitest';
import { pass } from '../common/pageLife';
import { LOT } from './brokers';
import { type LevelPart, passLevel, setLevel } from './levels';
import type { LevelKind } from './program';
import { type Scene, type Setup, scene } from './scene';

export const [CE, NEXT] = ['CE 24500', 'CE 24550'];
export const HELD = 4;
export const [PRIMARY, FAMILY] = [0, 1];
type Lots = Record<string, number>;

/** Moves the market past a level whose exit this account refuses, and the other carries out. Returns what ends that. */
export const refuseLevel = async (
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

/** Sets a stop loss, and waits until its stop order stands at the broker. */
export const guardAtBroker = async (play: Scene, part: 0.5 | 1) => {
  setLevel(play, { level: 'stop loss', option: CE, part });
  await pass(6000);
};

/** The stop order is limited to its stop price, and fills when the price comes back to that. */
export const fillStopOrder = async ({ moveTo }: Scene) => {
  moveTo(24_560);
  await pass(400);
  moveTo(24_500);
  await pass(400);
};

interface Moment extends Partial<Setup> {
  happens(play: Scene): Promise<unknown>;
  /** The lots that each account holds in the end; without this, none. */
  leaves?: readonly [primary: Lots, ...family: Lots[]];
}

export const playMoments = (moments: Record<string, Moment>) => {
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
};
