import { expect, it } from 'vitest';
import { generateAtmOptionsCallPut, generateStrikePriceList, hedgeRoundOff } from './strikes';

it('lists the strikes around the ATM strike', () => {
  expect(generateStrikePriceList(24500, 'NIFTY', 2)).toEqual([24400, 24450, 24500, 24550, 24600]);
  expect(generateStrikePriceList(24500, 'GOLD')).toEqual([]);
});

it('labels the strikes of calls and puts from the lowest up', () => {
  expect(generateAtmOptionsCallPut(2, 'CE')).toEqual(['ITM-2', 'ITM-1', 'ATM', 'OTM+1', 'OTM+2']);
  expect(generateAtmOptionsCallPut(2, 'PE')).toEqual(['OTM+2', 'OTM+1', 'ATM', 'ITM-1', 'ITM-2']);
});

it('rounds a hedge away from the money', () => {
  expect(hedgeRoundOff(24550, 500, 'CE')).toBe(25000);
  expect(hedgeRoundOff(24550, 500, 'PE')).toBe(24500);
  expect(hedgeRoundOff(24550, 0, 'PE')).toBe(24550);
});
