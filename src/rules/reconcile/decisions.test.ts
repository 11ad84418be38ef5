import { describe, expect, it } from 'vitest';
import type { CopyTerms, OrderLeg } from '../../execution';
import { limitHit } from '../engines/accountLimits';
import type { MtmMultiplierRule } from '../records';
import { findCorrections } from './corrections';
import { type ExitReading, type ExitRound, nextExitStep } from './exitSteps';
import { reachOf } from './mtmMultiplierRules';

const CALL = 'NIFTY 18AUG2026 CE 24500';
const PUT = 'NIFTY 18AUG2026 PE 24500';
const BANK = 'BANKNIFTY 25AUG2026 CE 55000';
const SENSEX = 'SENSEX 13AUG2026 CE 80000';
const UNLISTED = 'HAL 25AUG2026 CE 4000';

type Held = Record<string, number>;

const lotSizeOf = (symbol: string) => ({ NIFTY: 65, BANKNIFTY: 30, SENSEX: 20 })[symbol.split(' ')[0]!] ?? 0;
const rowsOf = (held: Held) =>
  Object.entries(held).map(([tradingSymbol, netQuantity]) => ({ tradingSymbol, netQuantity }));
const worded = (legs: OrderLeg[]) =>
  legs.map((leg) => `${leg.action} ${leg.netQuantity} ${leg.tradingSymbol}`);

describe('the correction', () => {
  const correct = (primary: Held, held: Held, terms: CopyTerms, rounding: 'upper' | 'lower' = 'lower') =>
    findCorrections({ primary: rowsOf(primary), held: rowsOf(held), terms, lotSizeOf, rounding });

  it.each<[primary: number, multiplier: number, held: number, down: number, up: number]>([
    [-65, 0.5, 0, -65, -65],
    [130, 1.4, 0, 130, 195],
    [130, 1, 195, -65, -65],
    [130, 1, 160, 0, 0],
    [130, 1, 30, 65, 65],
    [650, 0.7, 455, 0, 0],
    [1755, 0.5185, 910, 0, 0],
    [-1755, 0.4815, -845, 0, 0],
    [65, 0.001, 0, 0, 0],
    [0, 1, -130, 130, 130],
    [-65, 2, 65, -195, -195],
    [130, 0, 65, 0, 0],
    [130, -1, 65, 0, 0],
  ])(
    'of %i times %d against %i is %i, or %i when lots are rounded up',
    (primary, multiplier, held, ...changes) => {
      const changeAt = (rounding: 'upper' | 'lower') => {
        const [leg] = correct({ [CALL]: primary }, { [CALL]: held }, { multiplier }, rounding).legs;
        return leg ? leg.netQuantity * (leg.action === 'BUY' ? 1 : -1) : 0;
      };
      expect([changeAt('lower'), changeAt('upper')]).toEqual(changes);
    },
  );

  it.each<[what: string, primary: number, held: number, terms: object, isAmiss: boolean]>([
    ['a copy below a lot', -65, 0, { multiplier: 0.5 }, false],
    ['one that is taken as a lot', -65, 0, { multiplier: 0.5, thirdPartyLowerCopy: 1 }, true],
    ['a lot too many by rounding', -65, -130, { multiplier: 1.5, thirdPartyLowerCopy: 1 }, false],
    ['two copies below a lot', -130, 0, { multiplier: 0.5 }, true],
    ['a missing lot of several', 650, 390, { multiplier: 0.7 }, true],
    ['what the primary has closed', 0, -65, { multiplier: 0.5 }, true],
  ])('orders the difference of %s, and knows whether it is rounding', (_, primary, held, terms, isAmiss) => {
    const { legs, amiss } = correct({ [CALL]: primary }, { [CALL]: held }, terms);
    expect([legs.length, amiss]).toEqual([1, isAmiss ? legs : []]);
  });

  const [NEXT, HEDGE] = ['24550', '24800'].map((strike) => CALL.replace('24500', strike)) as [string, string];
  const straddled = { [CALL]: -65, [NEXT]: -65 };
  it.each<[what: string, primary: Held, held: Held, multiplier: number, amiss: string[]]>([
    [
      'the hedge of what it has sold',
      { [CALL]: -65, [HEDGE]: 65 },
      { [CALL]: -65 },
      0.5,
      [`BUY 65 ${HEDGE}`],
    ],
    ['none where the primary has none', { [CALL]: -65 }, { [CALL]: -65 }, 0.5, []],
    ['none where it has sold nothing', { [CALL]: -65, [HEDGE]: 65 }, {}, 0.5, []],
    ['none for calls that are rounded up', straddled, { [CALL]: -130, [NEXT]: -130 }, 1.5, []],
  ])('knows which hedge below a lot an account lacks: %s', (_, primary, held, multiplier, amiss) =>
    expect(worded(correct(primary, held, { multiplier }).amiss)).toEqual(amiss),
  );

  it('takes the multiplier of the index where one is set', () => {
    const primary = { [CALL]: 65, [BANK]: 30, [SENSEX]: 20 };
    const terms = { multiplier: 2, nifty_multiplier: 3, sensex_multiplier: 0 };
    expect(worded(correct(primary, {}, terms).legs)).toEqual([
      `BUY 195 ${CALL}`,
      `BUY 60 ${BANK}`,
      `BUY 40 ${SENSEX}`,
    ]);
  });

  it("expects shifted strikes, the primary's first, and closes what stands at the unshifted ones", () => {
    const { legs } = correct({ [CALL]: -65, [PUT]: -65 }, { [CALL]: -65 }, { multiplier: 1, copy_to: 2 });
    expect(worded(legs)).toEqual([
      'SELL 65 NIFTY 18AUG2026 CE 24600',
      'SELL 65 NIFTY 18AUG2026 PE 24400',
      `BUY 65 ${CALL}`,
    ]);
  });

  it('names an option whose lot size is unknown, and corrects the others', () => {
    const { legs, unsized } = correct({ [UNLISTED]: 150, [CALL]: 65 }, {}, { multiplier: 1 });
    expect([worded(legs), unsized]).toEqual([[`BUY 65 ${CALL}`], [UNLISTED]]);
  });
});

describe('the next step of a safe exit', () => {
  const resting = (
    side: 'BUY' | 'SELL' | undefined,
    quantity: number,
    tradingSymbol: string | undefined,
  ) => ({
    pending: [{ side, quantity, tradingSymbol }],
  });
  const buying = (units: number): Partial<ExitReading> => ({
    hasOrdered: true,
    orderedOf: (symbol, side) => (symbol === CALL && side === 'BUY' ? units : 0),
  });
  const short = { [CALL]: -195 };
  const start = { poll: 0, hasCancelled: true };

  it.each<[what: string, Held | undefined, Partial<ExitReading>, Partial<ExitRound>, step: string]>([
    ['flat', {}, {}, {}, 'finish'],
    ['flat at the last poll', {}, {}, { poll: 5 }, 'finish'],
    ['open', { ...short, [PUT]: 65 }, {}, {}, `BUY 195 ${CALL},SELL 65 ${PUT}`],
    ['open at the last poll', short, {}, { poll: 5 }, 'giveUp'],
    ['unread', undefined, {}, {}, 'wait'],
    ['unread at the last poll', undefined, {}, { poll: 5 }, 'giveUp'],
    ['open without an order book', short, { pending: undefined }, start, `BUY 195 ${CALL}`],
    ['flat without an order book', {}, { pending: undefined }, start, 'wait'],
    ['flat with an order on its way', {}, buying(65), {}, 'wait'],
    ['flat with a pending order', {}, resting('SELL', 65, CALL), {}, 'cancel'],
    ['open with a pending order', short, resting('BUY', 65, CALL), {}, 'cancel'],
    [
      'a closing order that would not be cancelled',
      short,
      resting('BUY', 65, CALL),
      start,
      `BUY 130 ${CALL}`,
    ],
    ['an opening one', short, resting('SELL', 65, CALL), start, `BUY 195 ${CALL}`],
    ['one of another option', short, resting('BUY', 65, PUT), start, `BUY 195 ${CALL}`],
    ['one that cannot be read', short, resting(undefined, 65, undefined), start, `BUY 130 ${CALL}`],
    ['a part on its way', short, buying(100), {}, `BUY 65 ${CALL}`],
    ['more than all on its way', short, buying(260), {}, 'wait'],
  ])('%s', (_, held, found, round, expected) => {
    const reading = held && {
      open: rowsOf(held),
      pending: [],
      hasOrdered: false,
      isBehind: false,
      orderedOf: () => 0,
      ...found,
    };
    const step = nextExitStep({ poll: 1, hasCancelled: false, reading, lotSizeOf, ...round });
    expect(step.do === 'exit' ? worded(step.legs).join() : step.do).toBe(expected);
  });
});

it.each([
  [-5000, { sl: -5000 }, undefined],
  [-5000.01, { sl: -5000 }, 'SL'],
  [400, { sl: 500, target: 0 }, 'SL'],
  [0, { sl: 500, target: -1 }, undefined],
  [901, { sl: null, target: 900 }, 'Target'],
])('an account MTM of %d against %o hits %s', (mtm, limits, hit) => expect(limitHit(mtm, limits)).toBe(hit));

const rupees = { reachType: 'MTM', targetMtm: 10_000, direction: 'ABOVE' };
const percent = { reachType: 'PERCENT', reachPercentage: -2, primaryMargin: '500000', direction: 'BELOW' };

it.each<[object, mtm: number, reached?: string]>([
  [rupees, 9999.99],
  [rupees, 10_000, '+10,000 +10,000'],
  [{ ...rupees, isApplied: true }, 10_000],
  [{ ...rupees, direction: undefined, initialMtm: 20_000 }, 9000, '+9,000 +10,000'],
  [{ ...rupees, targetMtm: '', reachValue: -50 }, -40, '-40 -50'],
  [{ ...rupees, targetMtm: 'much' }, 1e9],
  [percent, -9999],
  [percent, -10_000, '-2.00% -2%'],
  [{ ...percent, reachPercentage: 2, primaryMargin: '' }, -10_000],
])('the rule %o at an MTM of %d', (rule, mtm, reached = undefined) => {
  const reach = reachOf(rule as MtmMultiplierRule, mtm);
  expect(reach && `${reach.current} ${reach.target}`).toBe(reached);
});
