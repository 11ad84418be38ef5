import { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { expect, test, vi } from 'vitest';
import { type Finding, isWarnedOf, keepFindings, showFindings } from './findings';

vi.mock('notistack', () => ({ enqueueSnackbar: vi.fn(), closeSnackbar: vi.fn() }));

const CALL = 'NIFTY 11AUG2026 CE 24500';
const press = { advice: 'Press "Reconcile"' };
const warning = { advice: '"Reconcile" would open it there, against the last exit', undoes: [CALL] };

test.each<[title: string, found: Partial<Finding>[], notice: string]>([
  ['one press helps all', [press, press], 'A is off. Press "Reconcile". · B is off.'],
  [
    'one sentence does for all',
    [{ notice: 'Mismatch for A. CE.' }, { ...press, notice: 'Mismatch for B. CE.' }],
    'Mismatch for A, B. CE. Press "Reconcile".',
  ],
  ['it would undo one exit', [press, warning], `A is off. · B is off. ${warning.advice}.`],
  [
    'or two',
    [warning, press, warning],
    `A is off. ${warning.advice}, and likewise at C. · B is off. · C is off.`,
  ],
  [
    'or more',
    [warning, warning, warning],
    `A is off. ${warning.advice}, and likewise at 2 other accounts. · B is off. · C is off.`,
  ],
])('the notice for all accounts says what pressing does at each: %s', (_, found, notice) => {
  vi.useFakeTimers();
  const cache = new QueryClient();
  for (const [id, each] of found.entries()) {
    const brokerId = 'ABC'.charAt(id);
    const finding = { notice: `${brokerId} is off.`, variant: 'warning', brokerId, cure: '' } as const;
    keepFindings(cache, id, [{ ...finding, isThere: () => true, ...each }]);
  }
  showFindings(cache);
  expect(enqueueSnackbar).toHaveBeenLastCalledWith(notice, expect.anything());
  expect(found.map((_, id) => isWarnedOf(cache, id, CALL))).toEqual(found.map((each) => each === warning));
  vi.useRealTimers();
});
