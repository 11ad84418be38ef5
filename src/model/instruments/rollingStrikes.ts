import type { OptionType } from '../records';
import { generateStrikePriceList } from './strikes';
import { InstrumentIntervals } from './underlyings';

/** A strike of the option chain as a call or as a put. */
export interface ChainStrike {
  strike: number;
  derivativeType: OptionType;
}

interface RollingStrikeList {
  /** The ATM strike, then calls upwards and puts downwards from it. */
  strangleStrike: ChainStrike[];
  straddleStrikeList: number[];
  /** Call and put of every strike around the ATM strike. */
  straddleStrike: ChainStrike[];
  /** The strikes that the chain shows in the given mode. */
  strikeArr: ChainStrike[];
}

/** The strikes that the option chain shows around the ATM strike, with `count` rows on each side. */
export const buildRollingStrikeList = (
  atm: number | undefined,
  underlying: string,
  count: number,
  mode: string,
): RollingStrikeList => {
  const interval = InstrumentIntervals[underlying];
  if (atm === undefined || Number.isNaN(atm) || !interval) {
    return { strangleStrike: [], straddleStrikeList: [], straddleStrike: [], strikeArr: [] };
  }
  const strangleStrike = Array.from({ length: count + 1 }, (_, step): ChainStrike[] => [
    { strike: atm + step * interval, derivativeType: 'CE' },
    { strike: atm - step * interval, derivativeType: 'PE' },
  ]).flat();
  const straddleStrikeList = generateStrikePriceList(atm, underlying, count);
  const straddleStrike = straddleStrikeList.flatMap((strike): ChainStrike[] => [
    { strike, derivativeType: 'CE' },
    { strike, derivativeType: 'PE' },
  ]);
  return {
    strangleStrike,
    straddleStrikeList,
    straddleStrike,
    strikeArr: mode === 'strangle' ? strangleStrike : straddleStrike,
  };
};
