// @vitest-environment jsdom
import { act, render, screen } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { NoticeProvider } from '../../../ui/page';
import { notifyThrottled } from './notifyThrottled';

it('tells a trader who presses again that his order is refused again', () => {
  vi.useFakeTimers();
  render(<NoticeProvider>page</NoticeProvider>);
  for (let press = 0; press < 3; press++) {
    act(() =>
      notifyThrottled('XTS1 : SELL Order Failed', 'leg 1 CE', { variant: 'error', brokerId: 'XTS1' }),
    );
    screen.getByText(/SELL Order Failed/);
    act(() => void vi.advanceTimersByTime(2100));
    expect(screen.queryByText(/SELL Order Failed/)).toBeNull();
  }
});
