import { vi } from 'vitest';
import type { Sandbox, TradingAccount } from '../../../../sandbox';
import { now } from '../../../model';
import { diary } from '../common/diary';
import type { Dice } from '../common/dice';
import { pass } from '../common/pageLife';
import { type OutsideTrade, serviceOf } from '../common/weather';
import { cutLine } from './lines';
import type { DayMarket } from './market';

/** How long the trader looks at the screen before he trades again. */
const LOOK_MS = 20_000;

let slept = 0;
/** The time goes on, and no timer runs. */
const skip = (ms: number) => {
  slept += ms;
  vi.setSystemTime(Date.now() + ms);
};

interface Surroundings {
  sandbox: Sandbox;
  clients: TradingAccount[];
  market: DayMarket;
  outside: readonly OutsideTrade[];
  closeAtBroker(dice: Dice): unknown;
}

/** The computer sleeps while the market goes on, and the trader closes positions on his phone. */
export const sleepThrough = async (surroundings: Surroundings, dice: Dice): Promise<void> => {
  const { sandbox, clients, market, outside, closeAtBroker } = surroundings;
  const { pick, between, chance } = dice;
  const length = between(20, 1800) * 1000;
  const line = pick(['alive', 'silence', 'network'] as const);
  if (line !== 'alive') cutLine[line](sandbox, clients, dice);
  // The brokers carry out what has reached them.
  for (const client of clients) {
    client.depth = Number.POSITIVE_INFINITY;
    client.matchAll();
    client.depth = 0;
  }
  skip(length / 2);
  // The order events may come after the first prices.
  const isLate = chance(0.5);
  const late = { kind: 'late', delay: 4000, on: /^(order|trade)$/ } as const;
  const ends = (isLate ? clients : []).map((client) =>
    sandbox.faults.set(`${serviceOf(client)}orders`, late, { isFirst: true }),
  );
  const closed = Array.from({ length: between(0, 4) }, () => closeAtBroker(dice));
  for (const end of ends) end();
  skip(length / 2);
  // From now on the program has to find out before it acts.
  for (const trade of outside) trade.toldAt = Math.min(trade.toldAt, now());
  diary.note(`back after ${length / 1000} s, ${line}, ${isLate} ${JSON.stringify(closed)}`);
  market.move(true);
  await pass(LOOK_MS);
};

/** Between two days the clock begins anew, and counts each sleep once more. */
export const takeBack = () => skip(-slept);
