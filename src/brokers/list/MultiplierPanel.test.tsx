// @vitest-environment jsdom
import { fireEvent, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { openPage } from '../../dashboard/testing/openPage';
import type { BrokerAccount } from '../../model';
import { MultiplierPanel } from './MultiplierPanel';

vi.mock('../../model/history/noticeHistory', () => ({ saveErrorNotification: vi.fn() }));
vi.mock('./useFunds', () => ({ useFunds: () => ({ primaryTotal: 10_000_000, totalOf: () => 300_000 }) }));

let page: Awaited<ReturnType<typeof openPage>>;
afterEach(() => page.close());

it.each([
  [null, { value: '0.5', nifty: null }],
  ['0', { value: '0.5', nifty: '0' }],
  ['0.4', { value: '0.02', nifty: '0.4' }],
])('leaves Nifty what it has, %s, where the margins give it nothing', async (nifty, kept) => {
  const account = { id: 2, tag: 'Half' } as BrokerAccount;
  const values = { value: '0.5', nifty, sensex: null };
  const onChange = vi.fn();
  page = await openPage(<MultiplierPanel {...{ account, accounts: [account], values, onChange }} />);
  fireEvent.click(screen.getByText('Auto All'));
  fireEvent.click(screen.getByLabelText('Open Trading Multiplier Calculator'));
  fireEvent.click(screen.getByText('Apply Auto Multipliers'));
  screen.getByText('The margins give no multiplier for Half (Nifty): it stays as it was.');
  const set = { sensex: '0.02', ...kept };
  expect(onChange.mock.calls).toEqual([[set], [set]]);
});
