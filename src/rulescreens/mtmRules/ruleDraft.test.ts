import { expect, it } from 'vitest';
import type { BrokerAccount } from '../../model';
import type { MtmMultiplierRule } from '../../rules';
import {
  cloneOf,
  initialMtmMultiplierRule,
  ruleToStore,
  validateMultiplierRule,
  withAccount,
  withCustom,
  withReach,
} from './ruleDraft';

type Fields = Partial<MtmMultiplierRule>;

const account = { id: 2, interactiveUserId: 'AB12', multiplier: 0.5 } as BrokerAccount;
const rupees: Fields = { reachType: 'MTM' };
const rowOf = (reach: string, fields: Fields = {}) =>
  withReach({ ...withAccount(initialMtmMultiplierRule, account), primaryMargin: 800, ...fields }, reach);

it.each<[reach: string, Fields, mtm: number, fault: string | undefined]>([
  ['2', { primaryMargin: '' }, 12, 'Primary Margin is required and must be greater than 0 for % Reach.'],
  ['', {}, 12, 'Primary MTM Reach % is required.'],
  ['1.5', {}, 12, 'Reach % cannot be equal to current MTM % (+1.50%). It must be strictly above or below.'],
  ['', rupees, 12, 'Reach MTM (₹) is required.'],
  [
    '-199.5',
    rupees,
    -200,
    'Reach MTM cannot be equal to current MTM (-200). It must be strictly above or below.',
  ],
  ['0', { ...rupees, primaryMargin: '' }, -200, undefined],
  ['2', { secondaryBrokerId: '' }, 12, 'Secondary account selection is required.'],
  ['2', { secondaryMultiplier: '0' }, 12, 'Secondary Multiplier is required and must be greater than 0.'],
  ['2', { customSensex: true }, 12, 'Custom Sensex Multiplier must be greater than 0.'],
  ['2', { secondaryMultiplier: '', customSensex: true, actionType: 'EXIT_ALL' }, 12, undefined],
])('a reach of "%s" with %o at an MTM of %d', (reach, fields, mtm, fault) =>
  expect(validateMultiplierRule(rowOf(reach, fields), [], mtm)).toBe(fault),
);

it('fixes the direction when the rule is stored', () => {
  expect(ruleToStore(rowOf('2'), 12)).toMatchObject({
    direction: 'ABOVE',
    targetMtm: 16,
    reachValue: 2,
    initialMtmPercentage: 1.5,
    niftyMultiplier: null,
  });
  expect(ruleToStore(rowOf('-250', { ...rupees, actionType: 'EXIT_ALL' }), -200)).toMatchObject({
    direction: 'BELOW',
    targetMtm: -250,
    reachPercentage: -250,
    secondaryMultiplier: '',
  });
});

it('refuses a clone until its target, type or action is another', () => {
  const stored = ruleToStore(rowOf('2'), 12);
  const faultOf = (row: MtmMultiplierRule) => validateMultiplierRule(row, [stored], 12);
  const clone = cloneOf(stored);
  expect(faultOf(clone)).toBe('An active rule with Reach target of 2% and this action already exists.');
  const others = [
    withReach(clone, '3'),
    { ...clone, ...rupees },
    { ...clone, actionType: 'EXIT_ALL' as const },
  ];
  expect(others.map(faultOf)).toEqual([undefined, undefined, undefined]);
});

it("takes each account's multipliers, but keeps a typed one", () => {
  const other = { ...account, id: 3, multiplier: 2, nifty_multiplier: 0 };
  expect(withAccount(rowOf('2'), other).secondaryMultiplier).toBe('2');
  const row = withAccount({ ...rowOf('2', { secondaryMultiplier: '3' }), isMultiplierTyped: true }, other);
  expect(row).toMatchObject({
    secondaryMultiplier: '3',
    customNifty: true,
    niftyMultiplier: 0,
    customSensex: false,
  });
  expect(withCustom(row, 'Sensex', true, account).sensexMultiplier).toBe('3');
});
