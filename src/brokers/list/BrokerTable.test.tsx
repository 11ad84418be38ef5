// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import type { BrokerAccount } from '../../model';
import { BrokerTable } from './BrokerTable';

afterEach(cleanup);

it('shows what a family account without a multiplier copies: nothing', () => {
  const accounts = [{ id: 1 }, { id: 2 }, { id: 3, nifty_multiplier: 2 }] as BrokerAccount[];
  const rows = accounts.map((account) => ({
    account,
    isPrimary: account.id === 1,
    isOnlyAccount: false,
    isLoggingIn: false,
    onChoose: vi.fn(),
    onEdit: vi.fn(),
    onExitAll: vi.fn(),
  }));
  render(<BrokerTable rows={rows} onReorder={vi.fn()} />);
  const [, ...shown] = screen.getAllByRole('row') as HTMLTableRowElement[];
  expect(shown.map(({ cells }) => cells[4]?.textContent)).toEqual(['1', '0', '0 / N\u00a02']);
});
