import { expect, it } from 'vitest';
import type { PriceRuleRow } from '../../model';
import { initialPriceRule } from '../../model/page';
import type { AutoDeltaRule, RollingRuleRow, StraddleRule } from '../../rules';
import { checkAutoDelta, initialAutoDeltaRule } from '../autoDelta/deltaForm';
import { handlePriceRuleChange, strikeRefusal } from '../price/priceRows';
import {
  followRules,
  followSelected,
  freshRow,
  rowAfter,
  rowsOfRules,
  underlyingOf,
} from '../rolling/rollingRows';
import { refusalOf, updateRollingRuleField } from '../rolling/rowConflicts';

type Values = Partial<RollingRuleRow>;
const rowOf = (values: Values = {}): RollingRuleRow => ({
  ...freshRow('NIFTY'),
  selectedRollingOption: '3',
  ...values,
});
const present = (what: string) => `Rule is already present for ${what}`;

it.each<[Values, Values[], Values, string | undefined]>([
  [
    { istrumentName: 'SENSEX' },
    [{ selectedRollingOption: '4' }],
    { istrumentName: 'NIFTY' },
    present('NIFTY'),
  ],
  [
    { istrumentName: 'SENSEX' },
    [{ derivativeType: 'CE' }, { derivativeType: 'PE' }],
    { istrumentName: 'NIFTY' },
    present('NIFTY'),
  ],
  [{ istrumentName: 'SENSEX' }, [{ transType: 'Buy' }], { istrumentName: 'NIFTY' }, undefined],
  [{}, [{ derivativeType: 'CE' }], { derivativeType: 'All' }, present('NIFTY All')],
  [{}, [{ derivativeType: 'CE' }], { derivativeType: 'PE' }, undefined],
  [{}, [{ derivativeType: 'CE', transType: 'Buy' }], { transType: 'All' }, present('NIFTY')],
  [{}, [{}], { roundoff: 'ATM Strike' }, present('NIFTY ATM Strike')],
  [{}, [], { rollingStraddleStrike: '24200-NIFTY' }, present('24200-NIFTY')],
  [{}, [], { ceRollingStrangleStrike: '24000-NIFTY' }, 'You cannot select straddle strike'],
])('refuses a choice of the rolling form or not, case %#', (own, others, change, refusal) => {
  const place = { row: rowOf(own), others: others.map(rowOf), selected: 'NIFTY' };
  const descriptions = [{ desc: '', queryKey: [], strike: '24200-NIFTY-23800-NIFTY' }];
  expect(refusalOf(place, change, { descriptions, straddles: ['24000-NIFTY'] })).toBe(refusal);
});

it('gives a row the option type that the others leave, and the interval of its underlying', () => {
  const others = [rowOf({ istrumentName: 'SENSEX', derivativeType: 'CE' })];
  expect(
    updateRollingRuleField({ row: rowOf(), others, selected: 'NIFTY' }, { istrumentName: 'SENSEX' }),
  ).toMatchObject({
    derivativeType: 'PE',
    shiftingPoints: '100',
  });
});

it.each<[Values[], string]>([
  [[{ derivativeType: 'CE' }], '3 NIFTY PE 50'],
  [[{ derivativeType: 'CE' }, { derivativeType: 'PE' }], '3 BANKNIFTY All 100'],
  [[{ selectedRollingOption: '4' }], '4 BANKNIFTY All 100'],
  [[{ selectedRollingOption: '2' }], '1 NIFTY All 50'],
])('appends after %j the row %s', (values, expected) => {
  const rows = values.map(rowOf);
  const row = rowAfter(rows.at(-1)!, rows);
  expect([row.selectedRollingOption, row.istrumentName, row.derivativeType, row.nextInterval].join(' ')).toBe(
    expected,
  );
});

it('keeps a straddle under the underlying of its strike', () => {
  const row = rowOf({ selectedRollingOption: '1', rollingStraddleStrike: '80000-SENSEX' });
  expect(underlyingOf(row, 'BANKNIFTY')).toBe('SENSEX');
});

it.each<[Values, string]>([
  [{}, '100'],
  [{ rollingStraddleStrike: '24000-NIFTY' }, '50'],
  [{ selectedRollingOption: '3' }, '50'],
])('gives a new row %j the steps of the underlying that is selected now, or not', (values, steps) => {
  expect(followSelected({ ...freshRow('NIFTY'), ...values }, 'SENSEX').shiftingPoints).toBe(steps);
});

it('lets rows follow their rules to a new strike and go with them, and leaves what is being typed', () => {
  const stored = (...strikes: number[]) =>
    rowsOfRules({
      rolling: [],
      strangles: [],
      straddles: strikes.map(
        (strike) => ({ strike: `${strike}-NIFTY`, upperBound: strike + 50 }) as StraddleRule,
      ),
    });
  const before = stored(100, 200, 300);
  const rows = [before[0]!, { ...before[1]!, upperBound: '2' }, before[2]!, freshRow('NIFTY')];
  expect(
    followRules(rows, before, stored(150, 200)).map((row) => [row.rollingStraddleStrike, row.upperBound]),
  ).toEqual([
    ['150-NIFTY', '200'],
    ['200-NIFTY', '2'],
    ['', '0'],
  ]);
});

it('names the rule of an edited difference row by its old strikes, to which it may return', () => {
  const saved: PriceRuleRow = {
    ...initialPriceRule,
    ceStrike: '1-NIFTY',
    peStrike: '2-NIFTY',
    isDisabled: true,
  };
  const leg = { instrumentName: 'NIFTY', strikePrice: '3', instrumentId: 33, openTradePrice: 0 };
  const shorts = { cePositions: [leg], pePositions: [], underlying: 'NIFTY' };
  const edited = ['4-NIFTY', '3-NIFTY'].reduce(
    (row, ceStrike) => handlePriceRuleChange(row, { ceStrike }, shorts),
    saved,
  );
  expect(edited).toMatchObject({ oldCeStrike: '1-NIFTY', oldPeStrike: '2-NIFTY', ceInstrumentId: 33 });

  const lines = [{ desc: '', queryKey: [], strike: '1-NIFTY-2-NIFTY' }];
  const refusal = (row: PriceRuleRow, ceStrike: string) => strikeRefusal(row, { ceStrike }, [edited], lines);
  expect(refusal(edited, '1-NIFTY')).toBeUndefined();
  expect(refusal(initialPriceRule, '1-NIFTY')).toBe(present('1-NIFTY'));
  expect(refusal(initialPriceRule, '3-NIFTY')).toBe('Rule is already selected');
});

it.each<[Partial<AutoDeltaRule>, object]>([
  [{}, {}],
  [{ toDeltaPE: '' }, { toDeltaPE: 'Required' }],
  [
    { fromDelta: '-5', toDelta: '' },
    { fromDelta: 'Cannot be negative', toDelta: 'Must be < From CE' },
  ],
  [{ fromDeltaPE: '20' }, { fromDeltaPE: 'Cannot be positive', toDeltaPE: 'Must be > From PE' }],
  [{ checkMethod: '2' }, { fromDeltaPE: 'Cannot be negative' }],
  [
    { method: '4', maxQty: '1,300', premiumOne: '', premiumTwo: '80' },
    { maxQty: 'Must be a number', premiumOne: 'Required' },
  ],
  [{ method: '4', premiumOne: '60', premiumTwo: '80' }, { maxQty: 'Required' }],
  [{ strikeType: '2', strike: '0' }, { strike: 'Must be greater than 0' }],
  [{ strikeType: '2', strike: '12o', maxQty: '1,300' }, { strike: 'Must be a number' }],
  [
    { toDelta: '-', maxCount: '' },
    { toDelta: 'Must be a number', maxCount: 'Must be greater than 0' },
  ],
])('checks the auto delta form with %j', (values, errors) => {
  const valid = {
    ...initialAutoDeltaRule,
    fromDelta: '100',
    toDelta: '20',
    fromDeltaPE: '-30',
    toDeltaPE: '0',
  };
  expect(checkAutoDelta({ ...valid, ...values })).toEqual(errors);
});
