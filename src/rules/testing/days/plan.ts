import { type BrokerAccount, BrokersAlias, type UserSettings } from '../../../model';
import { LIVE_KINDS } from '../../../orderupdates/testing/liveAccounts';
import { type Dice, diceFor } from '../common/dice';
import { LOT } from '../common/options';
import { areForXts, drawOwnSettings } from '../common/ownSettings';
import type { Conditions } from '../common/weather';
import { automatic, byHand, endings } from './deeds';

/** What may happen to the page's lines in the course of the day. */
const troubles = ['order line', 'price line', 'network', 'reload', 'silence', 'sleep'] as const;
export type Trouble = (typeof troubles)[number];

/** What a trader does only on the days that are drawn wider. */
const WIDER = ['level for a part', 'schedule an exit', 'scheduled exit', 'add to a row'];
const namesOf = (deeds: object) => Object.keys(deeds).filter((name) => !WIDER.includes(name));

const drawAccounts = ({ chance, between, pick }: Dice) => {
  const kind = () => (chance(0.3) ? BrokersAlias.XTS : pick(LIVE_KINDS));
  const primary: Partial<BrokerAccount> = {
    brokerName: kind(),
    role: 'primary',
    isDirectCopy: +chance(0.3),
    // Left from its time as a family account: a primary is not shifted.
    copy_to: +chance(0.15),
  };
  const family = Array.from(
    { length: between(2, 3) },
    (): Partial<BrokerAccount> => ({
      brokerName: kind(),
      multiplier: pick([0.5, 1, 1.2, 1.5, 2]),
      copy_to: +chance(0.15),
      thirdPartyLowerCopy: +chance(0.3),
      rate_limit: pick([0, 0, 10, 3]),
    }),
  );
  return [primary, ...family];
};

const drawSettings = ({ chance, between, pick }: Dice): UserSettings => ({
  isNetWise: 1,
  open_order_type: pick(['Market', 'Market', 'Market Protection', 'Market Limit']),
  limit_price: 10,
  quantity_mode: between(0, 1),
  ...(chance(0.2) && { max_nifty_qty: LOT * between(4, 6) }),
  ...(chance(0.25) && { predefined_sl: between(15, 40) }),
  ...(chance(0.25) && { autoReconcile: 1, reconcileAfter: between(3, 6) }),
  ...(chance(0.3) && { isSellFirst: 1 }),
  ...(chance(0.25) && { sl_broker: 1 }),
  ...(chance(0.08) && { isPaperMode: 1 }),
});

const drawAnyDay = (seed: number) => {
  const accounts = drawAccounts(diceFor('accounts', seed));
  const settings = drawSettings(diceFor('settings', seed));
  // Only XTS takes stop losses at the broker.
  if (settings.sl_broker) accounts[0]!.brokerName = BrokersAlias.XTS;
  const [hands, rules, lines] = [diceFor('hands', seed), diceFor('rules', seed), diceFor('lines', seed)];
  const readings = diceFor('readings', seed);
  const { pick, between, chance } = diceFor('course', seed);
  return {
    seed,
    accounts,
    settings,
    weather: pick<Conditions['weather']>(['fair', 'slow', 'refusals']),
    /** The account whose orders are refused. */
    unlucky: between(0, accounts.length - 1),
    fillsInParts: chance(0.3),
    /** By account: how far its broker's positions are behind its trades, in milliseconds. */
    lags: accounts.map(() => (readings.chance(0.4) ? readings.between(500, 3000) : 0)),
    /** The market goes to and fro, and with it the shorts from strike to strike. */
    swings: chance(0.2),
    ending: pick(namesOf(endings)),
    byHand: namesOf(byHand).filter(() => hands.chance(0.4)),
    automatic: Object.keys(automatic).filter((_, place) => rules.chance(place < 4 ? 0.3 : 0.12)),
    troubles: troubles.filter(() => lines.chance(0.12)),
    /** How many orders each broker takes in a second; without it, any number. */
    turns: undefined as number | undefined,
    /** How many lots of a call and of a put the primary has carried overnight, and the others their share. */
    carried: 0,
  };
};
export type Day = ReturnType<typeof drawAnyDay>;

/** Nothing goes wrong outside of the program, and the trader trades lot by lot. */
const calmed = (day: Day): Day => ({
  ...day,
  settings: { ...day.settings, sl_broker: 0, isPaperMode: 0 },
  weather: day.weather === 'refusals' ? 'fair' : day.weather,
  lags: day.lags.map(() => 0),
  byHand: [
    ...day.byHand.filter((deed) => !/broker|lot by lot/.test(deed)),
    'sell lot by lot',
    'exit lot by lot',
  ],
  automatic: day.automatic.filter((name) => name !== 'disabled primary'),
  troubles: [],
});

/** Half of the days are drawn wider, with dice of their own, so that the others stay as they were. */
const widened = (day: Day): Day => {
  const { chance, pick, between } = diceFor('wider', day.seed);
  if (chance(0.5)) return day;
  const isPaper = chance(0.3);
  return {
    ...day,
    settings: {
      ...day.settings,
      ...(isPaper && { isPaperMode: 1, sl_broker: 0 }),
      ...(chance(0.6) && { predefined_sl: between(8, 25) }),
      ...(chance(0.5) && { predefined_target: between(8, 25) }),
      // Exits rest at their limit as soon as the market leaps.
      ...(chance(0.3) && { open_order_type: 'Market Protection', limit_price: pick([0.5, 1, 3]) }),
    },
    weather: isPaper ? pick(['fair', 'slow', 'refusals']) : day.weather,
    byHand: [...day.byHand, 'sell', ...['level for a part', 'schedule an exit'].filter(() => chance(0.6))],
    ending: chance(0.4) ? 'scheduled exit' : day.ending,
    turns: chance(0.3) ? pick([10, 4]) : undefined,
  };
};

/** How long the buttons are held back after an exit, in milliseconds. */
export const cooldownOf = ({ settings }: Day): number => 1000 * Number(settings.exit_all_cooldown ?? 0);

/** On half of the days the trader has changed a few settings. These have dice of their own, as above. */
const withOwnSettings = (day: Day, dice: Dice): Day => {
  if (dice.chance(0.5)) return day;
  const settings = {
    ...day.settings,
    ...drawOwnSettings(dice, {
      // The trader gives the primary no orders any more, or exits what he does not see, by deeds of their own.
      except: ['primary without orders', 'shown instruments'],
      // A thousand points away: nearer to the money, a hedge would pass for an exit that has turned a position round.
      at: { hedge_interval: 20, max_strike: -5, sensex_interval: 100 },
    }),
  };
  if (settings.nifty_interval && settings.hedge_interval) settings.hedge_interval = 10;
  const isDayWise = settings.isNetWise === 0;
  return {
    ...day,
    // No other broker hides what a family account has carried in.
    accounts: day.accounts.map((account, place) =>
      isDayWise || (areForXts(settings) && place === 0)
        ? { ...account, brokerName: BrokersAlias.XTS }
        : account,
    ),
    settings,
    byHand: [...day.byHand, 'sell', 'add to a row'],
    // A reconcile also closes what is not shown.
    carried: dice.chance(0.5) && !settings.isPaperMode && !settings.autoReconcile ? 2 : 0,
  };
};

/** Reconciling closes what is opened beside a primary that takes no orders, and auto delta opens that again. */
const withoutQuarrel = (day: Day): Day => {
  const isUndone = day.automatic.includes('disabled primary') && day.settings.autoReconcile;
  return isUndone ? { ...day, automatic: day.automatic.filter((name) => name !== 'auto delta') } : day;
};

export const drawDay = (seed: number): Day => {
  const day = drawAnyDay(seed);
  const drawn = widened(diceFor('calm', seed).chance(0.3) ? calmed(day) : day);
  return withoutQuarrel(withOwnSettings(drawn, diceFor('own settings', seed)));
};

/** A day on which nothing goes wrong and no order waits for its price, so that every warning is a false one. */
const drawPlainSoundDay = (seed: number): Day => {
  const day = drawAnyDay(seed);
  const { pick, between, chance } = diceFor('sound', seed);
  const isCalm = (deed: string) => !/broker|multiplier|MTM|calendar|ratio|churning|pair|disabled/.test(deed);
  const sound: Day = {
    ...day,
    accounts: day.accounts.map((account, place) =>
      place ? { ...account, multiplier: pick([0.5, 1, 2]) } : account,
    ),
    settings: {
      isNetWise: 1,
      ...(chance(0.5) && { autoReconcile: 1, reconcileAfter: between(5, 12) }),
    },
    weather: 'sound',
    lags: day.lags.map(() => (chance(0.4) ? between(200, 1000) : 0)),
    fillsInParts: false,
    byHand: day.byHand.filter(isCalm),
    automatic: day.automatic.filter(isCalm),
    troubles: [],
  };
  const wider = diceFor('widerSound', seed);
  if (wider.chance(0.5)) return sound;
  return {
    ...sound,
    settings: {
      ...sound.settings,
      ...(wider.chance(0.3) && { isPaperMode: 1 }),
      ...(wider.chance(0.7) && { predefined_sl: wider.between(8, 25) }),
      ...(wider.chance(0.5) && { predefined_target: wider.between(8, 25) }),
    },
    byHand: [...sound.byHand, 'level for a part'],
    ending: wider.chance(0.5) ? 'scheduled exit' : sound.ending,
  };
};

export const drawSoundDay = (seed: number): Day => {
  const day = withOwnSettings(drawPlainSoundDay(seed), diceFor('own settings of a sound day', seed));
  // Any other order may have to wait for its price.
  return { ...day, settings: { ...day.settings, open_order_type: 'Market' } };
};
