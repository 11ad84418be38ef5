import { expect, it } from 'vitest';
import {
  atStrike,
  convertTradingSymbol,
  formatAngleOneSymbol,
  formatDate,
  formatExpiryDate,
  formatKotakToXts,
  formatTradingSymbol,
  isoToXtsTradingSymbolData,
  parseExpiryDate,
  readSymbol,
} from './symbols';

it.each([
  ['a compact weekly symbol', formatTradingSymbol('NIFTY2581424500CE'), 'NIFTY 14AUG2025 CE 24500'],
  ['an October one', formatTradingSymbol('NIFTY2501624500PE'), 'NIFTY 16OCT2025 PE 24500'],
  ['October as a letter', formatTradingSymbol('NIFTY25O0724500PE'), 'NIFTY 07OCT2025 PE 24500'],
  ['December', formatTradingSymbol('SENSEX25D1185000CE'), 'SENSEX 11DEC2025 CE 85000'],
  ['the monthly symbol of November', formatTradingSymbol('NIFTY25NOV24500CE'), ''],
  ['a monthly symbol', formatTradingSymbol('NIFTY25AUG24500CE'), ''],
  ['an Upstox symbol', convertTradingSymbol('NIFTY 24500 CE 28 AUG 25'), 'NIFTY 28AUG2025 CE 24500'],
  ['a Kotak key', formatKotakToXts('NIFTY28AUG2524500.00CE'), 'NIFTY 28AUG2025 CE 24500'],
  ['a Kotak key without decimals', formatKotakToXts('NIFTY28AUG2524500PE'), 'NIFTY 28AUG2025 PE 24500'],
  ['a Kotak future', formatKotakToXts('NIFTY28AUG25FUT'), ''],
  ['an expiry', isoToXtsTradingSymbolData('2025-08-28T14:30:00'), '28AUG2025'],
  ['an expiry word for the screen', formatExpiryDate('28AUG2025'), '28 Aug'],
])('reads %s', (_, symbol, expected) => {
  expect(symbol).toBe(expected);
});

it('reads AngelOne strikes in paise from the instrument file, in rupees from a position', () => {
  const option = { name: 'NIFTY', expiry: '28AUG2025', symbol: 'NIFTY28AUG2524500CE' };
  const expected = 'NIFTY 28AUG2025 CE 24500';
  expect(formatAngleOneSymbol({ ...option, strike: 2450000, isPosition: false })).toBe(expected);
  expect(formatAngleOneSymbol({ ...option, strike: '24500.00', isPosition: true })).toBe(expected);
});

it.each([
  ['02JAN2025', '02JAN2025'],
  ['5jan25', '05JAN2025'],
  ['2025-01-02T15:30:00', '02JAN2025'],
  ['tomorrow', 'tomorrow'],
])('formats the expiry %s as %s', (text, word) => {
  expect(formatDate(text)).toBe(word);
});

it('reads no date from an unknown month or nothing', () => {
  expect(parseExpiryDate('05XYZ2025')).toBeNull();
  expect(parseExpiryDate('')).toBeNull();
});

it('reads as much of a symbol as there is', () => {
  const option = { underlying: 'NIFTY', expiry: '28AUG2025', type: 'CE', strike: 24500 };
  expect(readSymbol('NIFTY 28AUG2025 CE 24500')).toEqual(option);
  expect(readSymbol('NIFTY 28AUG2025 FUT')).toEqual({ ...option, type: undefined, strike: 0 });
  expect(readSymbol('NIFTY')).toEqual({ underlying: 'NIFTY', expiry: '', type: undefined, strike: 0 });
  expect(atStrike('NIFTY 28AUG2025 PE 24500', 24550)).toBe('NIFTY 28AUG2025 PE 24550');
  expect(atStrike('NIFTY 28AUG2025 PE 24500 ', 24550)).toBe('NIFTY 28AUG2025 PE 24550');
});
