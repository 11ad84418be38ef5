// @vitest-environment jsdom
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { beforeEach, expect, it, vi } from 'vitest';
import { NoticeProvider } from './NoticeProvider';
import { tellUntilClosed } from './tellAfterReload';

vi.mock('../../model/page', async (original) => ({
  ...(await original<object>()),
  saveErrorNotification: vi.fn(),
}));
vi.mock('../../shell/logging/page', () => ({ logInfo: vi.fn() }));

const keptForNextPage = () => sessionStorage.getItem('noticesAfterReload') ?? '';

beforeEach(() => sessionStorage.clear());

it('keeps a notice for the page after a reload until the trader has closed it', async () => {
  render(<NoticeProvider>{null}</NoticeProvider>);
  tellUntilClosed('The level has ended.', 'warning');
  await screen.findByText('The level has ended.');
  expect(keptForNextPage()).toContain('The level has ended.');

  await userEvent.click(screen.getByRole('button'));
  expect(keptForNextPage()).not.toContain('The level has ended.');
});
