import type { FaultKind, Position, Sandbox, TradingAccount } from '../../../../sandbox';
import { now } from '../../../model';
import { type Dice, diceFor } from '../common/dice';
import { changeReadings, serviceOf } from '../common/weather';

/** Gives the brokers of these clients a habit. */
type Start = (sandbox: Sandbox, clients: TradingAccount[], dice: Dice) => void;

/** Lets some events of the order lines meet a fault, each with a delay of its own. */
const events =
  (kind: FaultKind, chance: number, longest = 0, shortest = 5): Start =>
  ({ faults }, clients, { between }) => {
    const fault = { kind, chance, on: /^(order|trade)$/ };
    const fitful = Object.defineProperty(fault, 'delay', { get: () => between(shortest, longest) });
    for (const service of new Set(clients.map(serviceOf)))
      faults.set(`${service}orders`, fitful, { isFirst: true });
  };

const PLACING = /POST .*(\/orders|placeOrder|NewOrderRequest|ms\/place|order\/place|regular)$/i;

/** Lets some of the new orders meet a fault. */
const placing =
  (kind: FaultKind, chance: number): Start =>
  ({ faults }, clients) => {
    for (const service of new Set(clients.map(serviceOf)))
      faults.set(service, { kind, chance, on: PLACING }, { isFirst: true });
  };

type RowsBefore = Parameters<Parameters<typeof changeReadings>[1]>[0];

/** Decides what an account's list of positions shows. Each account has a `lag` of its own. */
const positions =
  (list: (rowsBefore: RowsBefore, dice: Dice, lag: number) => Position[]): Start =>
  (_, clients, dice) => {
    for (const client of clients) {
      const lag = dice.between(11_000, 30_000);
      changeReadings(client, (rowsBefore) => list(rowsBefore, dice, lag));
    }
  };
const isHeld = ({ netQuantity }: Position) => netQuantity !== 0;

const MOST_LATE_MS = 7000;

/**
 * Order and trade book are some seconds late, the positions twice as late, and in half of the scenes the order line as
 * well. Greek is left out: its answers name no order, so nobody can say whether one that no book lists yet has arrived.
 */
const listOrdersLate: Start = (sandbox, all, dice) => {
  const clients = all.filter(({ broker }) => broker !== 'Greek');
  for (const client of clients) {
    const lag = dice.between(4000, MOST_LATE_MS);
    const isShown = ({ time }: { time: number }) =>
      time >= new Date(now()).setHours(0, 0, 0, 0) && time <= now() - lag;
    const states = client.orders.map((order) => ({ time: order.placedAt, order: { ...order } }));
    client.on('order', (order) => states.push({ time: now(), order: { ...order } }));
    const listed = () => new Map(states.filter(isShown).map(({ order }) => [order.id, order]));
    Object.defineProperties(client, {
      ordersToday: { get: () => [...listed().values()] },
      tradesToday: { get: () => client.trades.filter(isShown) },
    });
    changeReadings(client, (rowsBefore) => rowsBefore(2 * lag));
  }
  if (dice.chance(0.5)) events('late', 1, MOST_LATE_MS, MOST_LATE_MS)(sandbox, clients, dice);
};

/** Two servers answer for the broker by turns, and one of them is late. */
const lagOfServer = ({ chance, between }: Dice) => (chance(0.5) ? between(500, 6000) : 0);

/** What real brokers do on ordinary days. */
const habits = {
  'tell twice': events('repeatEvent', 0.5, 3000),
  'tell out of turn': events('late', 0.4, 2500),
  'lose events': events('garbage', 0.2),
  'lose answers': placing('dropReply', 0.3),
  'list what was half a minute ago': positions((rowsBefore, _, lag) => rowsBefore(lag)),
  'list now this, now that': positions((rowsBefore, dice) => rowsBefore(lagOfServer(dice))),
  'list nothing now and then': positions((rowsBefore, { chance }) => (chance(0.15) ? [] : rowsBefore(0))),
  'list only what is held': positions((rowsBefore) => rowsBefore(0).filter(isHeld)),
} satisfies Record<string, Start>;
const laterHabits = { 'list orders some seconds late': listOrdersLate };

export interface Habit {
  name: keyof typeof habits | keyof typeof laterHabits;
  dice: Dice;
}

/** In some scenes the brokers have one of these habits. */
export const drawHabit = (seed: number): Habit | undefined => {
  const dice = diceFor('habits', seed);
  return dice.chance(0.25)
    ? { name: dice.pick(Object.keys(habits) as (keyof typeof habits)[]), dice }
    : undefined;
};

export const drawLaterHabit = (seed: number): Habit | undefined => {
  const dice = diceFor('later habits', seed);
  return dice.chance(0.06) ? { name: 'list orders some seconds late', dice } : undefined;
};

/** Whether the program may hear of what becomes of an order only seconds later. */
export const isLineLate = ({ habit }: { habit?: Habit }): boolean =>
  habit?.name === 'list orders some seconds late';

export const takeUp = ({ name, dice }: Habit, sandbox: Sandbox, clients: TradingAccount[]): void =>
  ({ ...habits, ...laterHabits })[name](sandbox, clients, dice);
