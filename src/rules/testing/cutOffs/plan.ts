import { LIVE_KINDS } from '../../../orderupdates/testing/liveAccounts';
import { diceFor } from '../days/dice';
import { LOT } from '../scenes/brokers';
import type { Setup } from '../scenes/scene';
import { CE, deeds, HELD } from './deeds';

const ORDERS = /POST .*(\/orders|placeOrder|PlaceOrder|NewOrderRequest|ms\/place|order\/place|regular)/i;
const BOOKS =
  /GET .*(\/orders|\/trade|retrieve-all|get-trades|OrderBook|TradeBook)|POST .*(OrderBook|TradeBook)/;

const names = Object.keys(deeds);

export const drawPlan = (seed: number) => {
  const { pick, between, chance } = diceFor('cutOffs', seed);
  const name = names[seed % names.length]!;
  const kind = () => (chance(0.35) ? 'xts' : pick(LIVE_KINDS));
  const lag = () => (chance(0.5) ? between(500, 2500) : 0);
  return {
    name,
    accounts: [
      // No other broker takes stop losses.
      { brokerName: deeds[name]!.settings?.sl_broker ? ('xts' as const) : kind() },
      { brokerName: kind(), multiplier: 1, rate_limit: pick([0, 0, 0, 2]) },
    ],
    lags: [lag(), lag()],
    /** Whether an order is long on its way there, or its answer on the way back. */
    late: pick(['late', 'late', 'slow'] as const),
    answersAfter: pick([50, 200, 800, 2000, 4000]),
    booksAfter: pick([100, 300, 700, 1500, 2500]),
    /** The price runs away from this account's first order, which rests at its limit for a while. */
    resting: pick([undefined, undefined, 0, 1]),
    isCarried: chance(0.5),
    /** How long each page lasts, and how it ends. */
    pages: chance(0.2)
      ? []
      : [between(0, 4000), ...(chance(0.3) ? [between(0, 3000)] : [])].map((lasts) => ({
          lasts,
          isCrash: chance(0.3),
        })),
    gap: between(1000, 2500),
    lateScreen: diceFor('screens', seed).pick(['Dashboard', 'FamilyActions'] as const),
  };
};
type Plan = ReturnType<typeof drawPlan>;

export const setupOf = ({
  name,
  accounts,
  lags,
  isCarried,
  late,
  answersAfter,
  booksAfter,
  resting,
  lateScreen,
}: Plan): Setup => ({
  ...{ accounts, lags, isCarried, lateScreen, holds: [{ [CE]: -HELD * LOT }], weather: 'slow' },
  settings: {
    ...deeds[name]!.settings,
    ...(resting !== undefined && { open_order_type: 'Market Protection', limit_price: 1 }),
  },
  faults: [
    { on: ORDERS, kind: late, delay: answersAfter },
    { on: BOOKS, kind: 'late', delay: booksAfter },
  ],
});

export const titleOf = (seed: number, { name, accounts, late, answersAfter, resting, pages }: Plan) =>
  [
    `${seed}: ${name} at ${accounts.map(({ brokerName }) => brokerName).join(' and ')}`,
    `orders ${late} by ${answersAfter} ms`,
    ...(resting === undefined ? [] : [`one rests at account ${resting + 1}`]),
    ...pages.map(({ lasts, isCrash }) => `a page ${isCrash ? 'crashes' : 'goes'} after ${lasts} ms`),
  ].join(', ');
