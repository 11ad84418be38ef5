import { LIVE_KINDS } from '../../../orderupdates/testing/liveAccounts';
import { diceFor } from '../common/dice';
import { areForXts, drawOwnSettings, farLevels, type Unjudged } from '../common/ownSettings';
import { LOT } from '../scenes/brokers';
import { nextLevel } from '../scenes/levels';
import { drawOpening, type Setup } from '../scenes/scene';
import { CE, type Deed, deeds, HELD } from './deeds';

const ORDERS = /POST .*(\/orders|placeOrder|PlaceOrder|NewOrderRequest|ms\/place|order\/place|regular)/i;
const BOOKS =
  /GET .*(\/orders|\/trade|retrieve-all|get-trades|OrderBook|TradeBook)|POST .*(OrderBook|TradeBook)/;

const names = Object.keys(deeds).filter((name) => !deeds[name]!.isLater);
const laterNames = Object.keys(deeds).filter((name) => deeds[name]!.isLater);

const drawScene = (seed: number) => {
  const { pick, between, chance } = diceFor('cutOffs', seed);
  const own = diceFor('own ways', seed);
  const name = own.chance(0.25) ? own.pick(laterNames) : names[seed % names.length]!;
  const kind = () => (chance(0.35) ? 'xts' : pick(LIVE_KINDS));
  const lag = () => (chance(0.5) ? between(500, 2500) : 0);
  const next = diceFor('next levels', seed);
  return {
    name,
    accounts: [
      // Only XTS takes stop losses at the broker.
      { brokerName: deeds[name]!.settings?.sl_broker ? ('xts' as const) : kind() },
      { brokerName: kind(), multiplier: 1, rate_limit: pick([0, 0, 0, 2]) },
    ],
    lags: [lag(), lag()],
    /** With "slow", an order takes long to arrive; with "late", its answer takes long to come back. */
    late: pick(['late', 'late', 'slow'] as const),
    answersAfter: pick([50, 200, 800, 2000, 4000]),
    booksAfter: pick([100, 300, 700, 1500, 2500]),
    /** The price runs away from this account's first order, which rests at its limit for a while. */
    resting: deeds[name]!.isLater ? undefined : pick([undefined, undefined, 0, 1]),
    isCarried: chance(0.5),
    /** How long each page lasts, and how it ends. */
    pages: chance(0.2)
      ? []
      : [between(0, 4000), ...(chance(0.3) ? [between(0, 3000)] : [])].map((lasts) => ({
          lasts,
          isCrash: chance(0.3),
        })),
    gap: between(1000, 2500),
    opening: drawOpening(seed),
    /** The share that the next level closes. The market passes it when it runs away, or once the last page is there. */
    nextPart: next.chance(0.6) && deeds[name]!.next ? next.pick([1, 0.5] as const) : undefined,
  };
};

const unjudgedFor = ({ name, isCarried, resting }: ReturnType<typeof drawScene>): Unjudged => {
  const { opens, isLater, leavesPrimary } = deeds[name]!;
  return {
    except: [
      'primary without orders',
      // With this filter the trader does not see what he has carried overnight, and no stop loss closes it.
      ...(isCarried ? (['position filter'] as const) : []),
      ...(opens ? (['hedges', 'multipliers', 'strike interval', 'quantity limit'] as const) : []),
      ...(isLater || resting !== undefined ? (['time in force'] as const) : []),
      // With these deeds the accounts have to differ for a while.
      ...(isLater || leavesPrimary ? (['reconciles'] as const) : []),
    ],
    // The market must pass only the deed's own level, and the pair is not too large.
    at: { max_strike: -5, max_sensex_qty: 2000, ...farLevels },
  };
};

/** In a third of the scenes a few settings are changed, by dice of their own, so that CI's scenes stay as they were. */
export const drawPlan = (seed: number) => {
  const drawn = drawScene(seed);
  const dice = diceFor('own settings of cutOffs', seed);
  const own = dice.chance(0.35) ? drawOwnSettings(dice, unjudgedFor(drawn)) : {};
  const [primary, family] = drawn.accounts;
  const accounts = [areForXts(own) ? { ...primary!, brokerName: 'xts' as const } : primary!, family!];
  return { ...drawn, own, accounts };
};
type Plan = ReturnType<typeof drawPlan>;

/** The deed, with all that its levels leave. */
export const deedOf = ({ name, nextPart }: Plan): Deed => {
  const deed = deeds[name]!;
  const left = Object.entries(deed.leaves).map(([option, lots]) => [option, lots * (1 - (nextPart ?? 0))]);
  return { ...deed, leaves: Object.fromEntries(left) };
};

export const setupOf = ({
  name,
  accounts,
  lags,
  isCarried,
  late,
  answersAfter,
  booksAfter,
  resting,
  opening,
  nextPart,
  own,
}: Plan): Setup => ({
  ...{
    ...opening,
    accounts,
    lags,
    isCarried,
    fillsAtOnce: true,
    holds: [{ [CE]: -HELD * LOT }],
    weather: 'slow',
  },
  settings: {
    ...own,
    ...deeds[name]!.settings,
    ...(nextPart && nextLevel(deeds[name]!.next!, nextPart)),
    ...(resting !== undefined && { open_order_type: 'Market Protection', limit_price: 1 }),
  },
  faults: [
    { on: ORDERS, kind: late, delay: answersAfter },
    { on: BOOKS, kind: 'late', delay: booksAfter },
  ],
});

export const titleOf = (
  seed: number,
  { name, accounts, late, answersAfter, resting, nextPart, pages, opening, own }: Plan,
) =>
  [
    `${seed}: ${name} at ${accounts.map(({ brokerName }) => brokerName).join(' and ')}`,
    `orders ${late} by ${answersAfter} ms`,
    ...(resting === undefined ? [] : [`one rests at account ${resting + 1}`]),
    ...(nextPart ? [`the next level is for ${nextPart}`] : []),
    ...(opening.habit ? [`brokers ${opening.habit.name}`] : []),
    ...(Object.keys(own).length > 0 ? [`he has set ${JSON.stringify(own)}`] : []),
    ...pages.map(({ lasts, isCrash }) => `a page ${isCrash ? 'crashes' : 'goes'} after ${lasts} ms`),
  ].join(', ');
