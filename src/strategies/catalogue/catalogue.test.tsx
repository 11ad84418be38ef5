import { renderToStaticMarkup } from 'react-dom/server';
import { expect, it } from 'vitest';
import { resolveLegExpiry, resolveTemplateStrike } from './applyStrategyTemplate';
import { STRATEGY_CATEGORIES } from './categories';
import { STRATEGY_TEMPLATES } from './templates';

it('every strategy has legs, a picture of its own, and gradients that no other one uses', () => {
  const strategies = Object.values(STRATEGY_CATEGORIES).flat();
  expect(strategies.map(({ id }) => id)).toEqual(Object.keys(STRATEGY_TEMPLATES));
  const pictures = strategies.map(({ icon: Icon }) => renderToStaticMarkup(<Icon />));
  const lines = pictures.map((picture) => picture.match(/ d="[^"]+"/g)!.join());
  const gradients = pictures.flatMap((picture) => picture.match(/ id="\w+[A-E]"/g)!);
  expect(new Set(lines).size).toBe(36);
  expect(new Set(gradients).size).toBe(gradients.length);
});

it.each([
  ['OTM4', 22_500, 50, [], '22700'],
  [' itm10 ', 22_500, undefined, [], '22000'],
  ['ATM', 22_525, 50, [22_500, 22_550], '22550'],
  ['OTM', 22_500, 50, [22_400, 22_600], '22400'],
  ['ITM1', 0, 100, [100, 200, 300, 400], '200'],
  ['OTM4', 0, 50, [], '200'],
])('the strike of "%s" around %i', (offset, atm, interval, listed, strike) => {
  expect(resolveTemplateStrike(offset, atm, interval, listed)).toBe(strike);
});

it.each([
  ['09JAN25 02JAN25 30JAN25 06FEB25 27FEB25', '02JAN25', '30JAN25'],
  ['30JAN25 06FEB25 13FEB25 27FEB25 27MAR25', '30JAN25', '27FEB25'],
  ['30DEC25 06JAN26 27JAN26 26JAN27', '30DEC25', '27JAN26'],
  ['30JAN25', '30JAN25', '30JAN25'],
  ['soon later', 'soon', 'soon'],
])('of %s a calendar takes %s and %s', (listed, near, far) => {
  const expiries = listed.split(' ');
  expect([0, 1].map((leg) => resolveLegExpiry(leg, 'long_calendar_with_puts', expiries))).toEqual([
    near,
    far,
  ]);
  expect(resolveLegExpiry(1, 'bull_call_spread', expiries)).toBe(near);
});
