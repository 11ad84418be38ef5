import { type BrokersAlias, isoToXtsTradingSymbolData as expiryWord } from '../../src/model';
import { spotsAtStart, type Underlying, underlyings } from './underlyings';

/** One option contract of the simulated exchanges, with what every broker calls it. */
export interface Contract {
  /** The program's own symbol, such as "NIFTY 11AUG2026 CE 24500". */
  symbol: string;
  underlying: Underlying;
  /** Midnight of the last trading day, local time. */
  expiryDay: Date;
  /** 11AUG2026 */
  expiryWord: string;
  type: 'CE' | 'PE';
  strike: number;
  ids: Record<BrokersAlias, number | string>;
  /** The contract's symbol as each broker writes it. */
  symbols: Record<BrokersAlias, string>;
}

const nextWeek = (day: Date, weeks = 1): Date =>
  new Date(day.getFullYear(), day.getMonth(), day.getDate() + weeks * 7);

const isLastOfMonth = (day: Date): boolean => nextWeek(day).getMonth() !== day.getMonth();

/** From a day on: the next five weekly expiries, where there are such, and the last ones of two further months. */
const expiryDays = (from: Date, { expiryWeekday, hasWeeklies }: Underlying): Date[] => {
  const days = (expiryWeekday - from.getDay() + 7) % 7;
  const first = new Date(from.getFullYear(), from.getMonth(), from.getDate() + days);
  const weeks = Array.from({ length: 18 }, (_, week) => nextWeek(first, week));
  const weeklies = hasWeeklies ? 5 : 0;
  return [...weeks.slice(0, weeklies), ...weeks.slice(weeklies).filter(isLastOfMonth).slice(0, 2)];
};

/** The words of an expiry, made once for all its contracts. */
const wordsOf = (expiryDay: Date) => {
  const word = expiryWord(expiryDay);
  const [dd, mon, yy] = [word.slice(0, 2), word.slice(2, 5), word.slice(7)];
  // NIFTY2681124500CE, in the last week of a month NIFTY26AUG24500CE.
  const atExchange = yy + (isLastOfMonth(expiryDay) ? mon : '123456789OND'[expiryDay.getMonth()] + dd);
  return { expiryDay, word, shortWord: dd + mon + yy, atExchange };
};

const contractOf = (
  underlying: Underlying,
  { expiryDay, word, shortWord, atExchange }: ReturnType<typeof wordsOf>,
  type: 'CE' | 'PE',
  strike: number,
  token: number,
): Contract => {
  const { name, exchange } = underlying;
  const symbol = `${name} ${word} ${type} ${strike}`;
  const short = name + atExchange + strike + type;
  return {
    symbol,
    underlying,
    expiryDay,
    expiryWord: word,
    type,
    strike,
    // No two brokers share an id, so that one sent to the wrong broker is refused there.
    ids: {
      xts: token,
      multitrade: 1_000_000 + token,
      PaperTrade: 1_000_000 + token,
      Upstox: `${exchange}_FO|${token}`,
      Kotak: 2_000_000 + token,
      AngleOne: 3_000_000 + token,
      Zerodha: token * 256 + 2,
      Greek: 5_000_000 + token,
      Kambala: 6_000_000 + token,
    },
    symbols: {
      xts: symbol,
      multitrade: short,
      PaperTrade: symbol,
      Upstox: short,
      Kotak: short,
      AngleOne: `${name}${shortWord}${strike}${type}`,
      Zerodha: short,
      Greek: `${name} ${shortWord} ${type} ${strike}`,
      Kambala: exchange === 'BSE' ? short : `${name}${shortWord}${type[0]}${strike}`,
    },
  };
};

const stepsEachSide = 40;
const week = 7 * 24 * 3_600_000;

/** Counts on through all contracts of ten years, so that a contract has the same token on every day that it trades. */
const tokenOf = (place: number, expiryDay: Date, step: number): number => {
  const expiry = (Math.round(expiryDay.getTime() / week) % 520) * underlyings.length + place;
  return 100_000 + 2 * (expiry * (2 * stepsEachSide + 1) + stepsEachSide + step);
};

/** Every contract that trades from the given time on. */
export const listContracts = (from: number): Contract[] => {
  const contracts: Contract[] = [];
  for (const [place, underlying] of underlyings.entries()) {
    const { interval } = underlying;
    const middle = Math.round(spotsAtStart[underlying.name]! / interval) * interval;
    for (const day of expiryDays(new Date(from), underlying)) {
      const expiry = wordsOf(day);
      for (let step = -stepsEachSide; step <= stepsEachSide; step++) {
        const strike = middle + step * interval;
        const token = tokenOf(place, day, step);
        contracts.push(contractOf(underlying, expiry, 'CE', strike, token));
        contracts.push(contractOf(underlying, expiry, 'PE', strike, token + 1));
      }
    }
  }
  return contracts;
};
