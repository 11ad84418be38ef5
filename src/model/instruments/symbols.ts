import type { OptionType, TradingSymbol } from '../records';

/** Readers and writers of the option symbols and expiry texts that brokers and lists use. */

const months = ['JAN', 'FEB', 'MAR', 'APR', 'MAY', 'JUN', 'JUL', 'AUG', 'SEP', 'OCT', 'NOV', 'DEC'];

/** The expiry word of a trading symbol, "28AUG2025"; empty for a date that is none. */
const expiryWord = (date: Date): string =>
  Number.isNaN(date.getTime())
    ? ''
    : `${String(date.getDate()).padStart(2, '0')}${months[date.getMonth()]}${date.getFullYear()}`;

/** The expiry word of a day that is written "2025-08-28". */
export const wordOfDay = (day: string): string =>
  `${day.slice(8, 10)}${months[Number(day.slice(5, 7)) - 1]}${day.slice(0, 4)}`;

/** The expiry word of the local day of an ISO text or a time. */
export const isoToXtsTradingSymbolData = (date: string | number | Date): string => expiryWord(new Date(date));

/** Reads an ISO text or a leading "28AUG25" or "28AUG2025". */
export const parseExpiryDate = (text: string | null | undefined): Date | null => {
  if (!text) return null;
  if (/^\d{4}-\d{2}-\d{2}/.test(text)) {
    const date = new Date(text);
    return Number.isNaN(date.getTime()) ? null : date;
  }
  const [, day, month, year] = text.match(/^(\d{1,2})([a-z]{3})(\d{2,4})/i) ?? [];
  const monthIndex = months.indexOf(month?.toUpperCase() ?? '');
  if (!day || !year || monthIndex < 0) return null;
  return new Date(year.length === 2 ? 2000 + Number(year) : Number(year), monthIndex, Number(day));
};

/** Any expiry text as the expiry word of a trading symbol; a text that is no date stays as it is. */
export const formatDate = (text: string): string =>
  expiryWord(parseExpiryDate(text) ?? new Date(text)) || text;

/** The options of one underlying that end on one day, in any form of date. */
export interface Contract {
  underlying: string;
  expiry: string;
}

export const optionSymbol = (contract: Contract, type: OptionType, strike: number | string): TradingSymbol =>
  `${contract.underlying} ${formatDate(contract.expiry)} ${type} ${strike}`;

interface SymbolWords {
  underlying: string;
  /** "28AUG2025"; empty where the symbol names an index. */
  expiry: string;
  /** Nothing where the symbol names no option. */
  type: OptionType | undefined;
  /** 0 where the symbol names none. */
  strike: number;
}

/** A pattern, because symbols are read with every price, and `split` is slower. */
const symbolWords = /^([^ ]*) ?([^ ]*) ?([^ ]*) ?([^ ]*)/;

/** Reads "NIFTY 28AUG2025 CE 24500", or as much of it as there is. */
export const readSymbol = (tradingSymbol: TradingSymbol): SymbolWords => {
  const [, underlying = '', expiry = '', type, strike] = symbolWords.exec(tradingSymbol) ?? [];
  return {
    underlying,
    expiry,
    type: type === 'CE' || type === 'PE' ? type : undefined,
    strike: Number(strike) || 0,
  };
};

const firstWords = (text: string, words: number): string => {
  let end = text.indexOf(' ');
  for (let word = 1; word < words && end >= 0; word++) end = text.indexOf(' ', end + 1);
  return end < 0 ? text : text.slice(0, end);
};

/** All options of one expiry: "NIFTY 28AUG2025". */
export const contractOf = (tradingSymbol: TradingSymbol): string => firstWords(tradingSymbol, 2);

/** All strikes of a contract's calls, or of its puts: "NIFTY 28AUG2025 CE". */
export const seriesOf = (tradingSymbol: TradingSymbol): string => firstWords(tradingSymbol, 3);

/** The same option at another strike. */
export const atStrike = (tradingSymbol: TradingSymbol, strike: number): TradingSymbol =>
  `${seriesOf(tradingSymbol)} ${strike}`;

/** Names one contract in the filters of the positions screens. */
export const getExpiryFilterKey = (underlying: string, expiry: string): string => `${underlying}::${expiry}`;

/** "28AUG2025" as "28 Aug". */
export const formatExpiryDate = (word: string): string =>
  word && `${word.slice(0, 2)} ${word.slice(2, 3)}${word.slice(3, 5).toLowerCase()}`;

/** Reads "NIFTY2581424500CE": name, year, month, day. The month is one digit, with 0 for October, or O, N or D. */
export const formatTradingSymbol = (text: string): TradingSymbol => {
  const [, name, year, month, day, strike, type] =
    text?.match(/^([A-Z]+)(\d{2})([\dOND])(\d{2})(\d+)([A-Z]+)$/) ?? [];
  const place = '123456789OND'.indexOf(month?.replace('0', 'O') ?? '');
  return name ? `${name} ${day}${months[place]}20${year} ${type} ${strike}` : '';
};

/** Reads a symbol as Upstox writes it: "NIFTY 24500 CE 28 AUG 25". */
export const convertTradingSymbol = (text: string): TradingSymbol => {
  const [name, strike, type, day, month, year] = text.split(' ');
  return `${name} ${day}${month}20${year} ${type} ${strike}`;
};

/** Reads a symbol as Kotak writes it: "NIFTY28AUG2524500.00CE". */
export const formatKotakToXts = (text: string): TradingSymbol => {
  const [, name, day, month, year, strike, type] =
    text?.match(/^([A-Z]+)(\d{2})([A-Za-z]{3})(\d{2})(\d+)(?:\.\d{2})?(CE|PE)$/) ?? [];
  return name ? `${name} ${day}${month}20${year} ${type} ${strike}` : '';
};

/** AngelOne's instrument file gives the strike in paise, its list of positions in rupees. */
export const formatAngleOneSymbol = (option: {
  name: string;
  expiry: string;
  symbol: string;
  strike: number | string;
  isPosition: boolean;
}): TradingSymbol => {
  const strike = option.isPosition ? Math.trunc(Number(option.strike)) : Number(option.strike) / 100;
  return `${option.name} ${option.expiry} ${option.symbol.slice(-2)} ${strike}`;
};
