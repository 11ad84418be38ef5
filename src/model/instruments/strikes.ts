import type { OptionType } from '../records';
import type { UserSettings } from '../user/records';
import { setting } from '../user/userSettings';
import { InstrumentIntervals } from './underlyings';

/** The strikes from `count` intervals below the ATM strike to `count` above it. */
export const generateStrikePriceList = (atm: number, underlying: string, count = 5): number[] => {
  const interval = InstrumentIntervals[underlying];
  if (!interval) return [];
  return Array.from({ length: 2 * count + 1 }, (_, place) => atm + (place - count) * interval);
};

/** "ITM-2", "ITM-1", "ATM", "OTM+1", "OTM+2" for calls. The strikes rise, so for puts the list begins with "OTM+2". */
export const generateAtmOptionsCallPut = (count = 10, type: OptionType): string[] => {
  const steps = Array.from({ length: count }, (_, place) => place + 1);
  const [below, above] = type === 'CE' ? ['ITM-', 'OTM+'] : ['OTM+', 'ITM-'];
  return [
    ...steps.toReversed().map((step) => `${below}${step}`),
    'ATM',
    ...steps.map((step) => `${above}${step}`),
  ];
};

/** A hedge's strike as a multiple of `step`, rounded away from the money. */
export const hedgeRoundOff = (strike: number, step: number | null | undefined, type: OptionType): number => {
  if (!step) return strike;
  return (type === 'CE' ? Math.ceil(strike / step) : Math.floor(strike / step)) * step;
};

export interface Hedging {
  settings: UserSettings | null | undefined;
  underlying: string;
  /** Points between a sold strike and its hedge. */
  distance: number;
}

/** The strike that is bought against a sold one. */
export const hedgeStrikeOf = (
  { settings, underlying, distance }: Hedging,
  type: OptionType,
  strike: number,
): number => {
  const step = setting(settings, underlying === 'NIFTY' ? 'nifty_hedge_roundoff' : 'sensex_hedge_roundoff');
  return hedgeRoundOff(strike + (type === 'CE' ? distance : -distance), step, type);
};
