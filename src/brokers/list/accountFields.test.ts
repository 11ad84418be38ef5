import { expect, it } from 'vitest';
import { changeOf, type FieldAction, type FieldValues } from './accountFields';

const none = { nifty_multiplier: null, sensex_multiplier: null };

it('takes no limit while the MTM that it is compared with is not known, but takes it away', () => {
  const typed = (value: string) => changeOf(4, 'Target', { value, nifty: null, sensex: null }, undefined);
  expect([typed('500'), typed('0')]).toEqual([undefined, { id: 4, target: 0 }]);
});

it.each<[FieldAction, Partial<FieldValues>, object | undefined]>([
  ['Multiplier', { value: '0', nifty: '0', sensex: '' }, { multiplier: 0, ...none }],
  ['Multiplier', { value: '', nifty: '1.5' }, { ...none, multiplier: null, nifty_multiplier: 1.5 }],
  ['Multiplier', { value: '1', sensex: '-1' }, undefined],
  ['SL', { value: '-5000' }, { sl: -5000 }],
  ['SL', { value: '2000' }, undefined],
  ['SL', { value: '0' }, { sl: 0 }],
  ['SL', { value: '5,000' }, undefined],
  ['Target', { value: '-2000' }, undefined],
  ['Target', { value: ' ' }, { target: null }],
  ['Order Per Second', { value: '-2' }, undefined],
  ['CopyTo', { value: '-3' }, { copy_to: -3 }],
  ['Client Code', { value: 'A12' }, { client_code: 'A12' }],
])('%s of %o is sent as %o', (action, typed, sent) => {
  expect(changeOf(4, action, { value: '', nifty: null, sensex: null, ...typed }, 500)).toEqual(
    sent && { id: 4, ...sent },
  );
});
