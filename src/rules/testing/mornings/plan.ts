import { type BrokerAccount, BrokersAlias, type UserSettings } from '../../../model';
import { LIVE_KINDS } from '../../../orderupdates/testing/liveAccounts';
import { type Dice, diceFor } from '../common/dice';
import { LOT } from '../common/options';
import { areForXts, drawOwnSettings, farLevels, type Unjudged } from '../common/ownSettings';
import { moreStanding, type Standing, standing } from './standing';

/** From ten o'clock of one day to the next on which the market opens. What the trader holds expires on the 11th. */
const nights = {
  'a night': ['2026-08-10', '2026-08-11'],
  'a weekend': ['2026-08-07', '2026-08-10'],
  'the expiry': ['2026-08-11', '2026-08-12'],
} as const;
type Night = keyof typeof nights;

const drawFamily = ({ pick, chance }: Dice): Partial<BrokerAccount> => ({
  brokerName: pick(LIVE_KINDS),
  multiplier: pick([0.5, 1, 2]),
  copy_to: +chance(0.3),
  copyTradeStatus: +!chance(0.2),
});

/** Only what the trader leaves standing may act, and it has to trade as much as it says. */
const unjudged: Unjudged = {
  except: ['rounding', 'hedges', 'strike interval', 'primary without orders'],
  at: {
    reconcileAfter: 5,
    max_strike: -5,
    max_nifty_qty: 16 * LOT,
    max_common_qty: 16 * LOT,
    ...farLevels,
    // The market moves in leaps before slow brokers fill, and no order may rest because of that.
    limit_price: 50,
    sl_quantity: '1 E',
    is_trailing: 0,
    trail_mtm_start_point: 1,
    trail_mtm_amount: 1,
  },
};

const drawAnyMorning = (seed: number) => {
  const dice = diceFor('mornings', seed);
  const { pick, chance, between } = dice;
  const name = pick(Object.keys(standing) as Standing[]);
  const isAtBroker = name === 'stop loss' && chance(0.5);
  const night = pick<Night>(['a night', 'a night', 'a weekend', 'the expiry']);
  return {
    seed,
    standing: name as Standing,
    night,
    dusk: `${nights[night][0]}T10:00`,
    dawn: nights[night][1],
    /** Whether the page stays open over night, is loaded anew before the opening, or starts before or after it. */
    page: pick(['stays', 'reloads at 09:10', 'starts at 09:10', 'starts at 09:20'] as const),
    accounts: [
      { brokerName: isAtBroker || chance(0.3) ? BrokersAlias.XTS : pick(LIVE_KINDS) },
      ...Array.from({ length: between(1, 2) }, () => drawFamily(dice)),
    ],
    settings: { sl_broker: +isAtBroker } as UserSettings,
    weather: pick(['fair', 'sound', 'slow'] as const),
    /** How many points the index moves on the first day, against what the trader closes then or in its favour. */
    swing: name === 'trailing MTM stop loss' ? -60 : pick([-120, -60, 60, 120]),
    /**
     * How many points the index has moved when the market opens. After the expiry these are few, because a rule that
     * outlives it has nothing to move yet. With an MTM limit they are doubled, because that lies further away.
     */
    gap:
      (/MTM|account/.test(name) ? 2 : 1) *
      (night === 'the expiry' ? between(-20, 20) : pick([between(-25, 25), between(-90, 90)])),
    /** How many points the index had moved when the market closed, where the program had ended by then. */
    close: pick([0, between(-90, 90)]),
    /** Whether the index moves before the options do. */
    isEarly: chance(0.5),
    /** Whether the brokers list the positions of the day before until the market opens. */
    areListsOld: chance(0.5),
  };
};
/** An opening far from where the index has closed. Brokers are slowest then. */
const drawFarOpening = (seed: number) => {
  const { chance, between, pick } = diceFor('far openings', seed);
  if (!chance(0.3)) return undefined;
  return {
    standing: pick(Object.keys(moreStanding) as Standing[]),
    isXts: chance(0.6),
    gap: pick([-1, 1]) * pick([between(150, 500), between(150, 1500)]),
    /** How many milliseconds late XTS answers when it is asked for prices. */
    delay: pick([0, between(1000, 8000), between(1000, 8000)]),
    /** How many instruments a session there has room for. */
    room: pick([1000, 80, 55]),
    /** How many rows his option chain has. */
    rows: pick([10, 2]),
  };
};
type FarOpening = NonNullable<ReturnType<typeof drawFarOpening>>;
export type Morning = ReturnType<typeof drawAnyMorning> & { far?: FarOpening };

const openFarAway = (morning: Morning, far: FarOpening): Morning => {
  const { standing, gap } = far;
  const [primary, ...family] = morning.accounts as [Partial<BrokerAccount>, ...Partial<BrokerAccount>[]];
  const isLate = standing === 'timed entry' && morning.page === 'starts at 09:20';
  return {
    ...morning,
    ...{ far, standing, gap },
    accounts: [far.isXts ? { brokerName: BrokersAlias.XTS } : primary, ...family],
    settings: standing === 'stop loss' ? morning.settings : {},
    swing: standing === 'trailing MTM stop loss' ? -60 : morning.swing,
    page: isLate ? 'starts at 09:10' : morning.page,
  };
};

/** An evening on which the trader leaves something standing, and the morning after. Some have settings of their own. */
export const drawMorning = (seed: number): Morning => {
  const morning = drawAnyMorning(seed);
  const far = drawFarOpening(seed);
  if (far && morning.night !== 'the expiry') return openFarAway(morning, far);
  const dice = diceFor('settings of mornings', seed);
  if (!dice.chance(0.8)) return morning;
  const settings = { ...morning.settings, ...drawOwnSettings(dice, unjudged) };
  const [primary, ...family] = morning.accounts as [Partial<BrokerAccount>, ...Partial<BrokerAccount>[]];
  const brokerName = areForXts(settings) ? BrokersAlias.XTS : primary.brokerName;
  const [isOther, other] = [dice.chance(0.25), dice.pick(Object.keys(moreStanding) as Standing[])];
  // The stop loss of the settings guards what the trader sells after the expiry as well.
  const isForAll = other === 'stop loss of the settings' && morning.night === 'the expiry';
  // Where fills are copied, each slice is copied in whole lots of its own.
  const isDirectCopy = +(dice.chance(0.2) && !settings.order_slice_lot);
  return {
    ...morning,
    settings,
    accounts: [{ ...primary, brokerName, isDirectCopy }, ...family],
    standing: isOther && !isForAll ? other : morning.standing,
  };
};

/** A straddle: four lots at the primary, and at each other account its share. */
export const heldInTheEvening = ({ multiplier = 1, copy_to = 0 }: Partial<BrokerAccount>) => {
  const [shift, units] = [50 * Number(copy_to), -4 * LOT * Number(multiplier)];
  return { [`CE ${24_500 + shift}`]: units, [`PE ${24_500 - shift}`]: units };
};
