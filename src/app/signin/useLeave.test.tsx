// @vitest-environment jsdom
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { lazy, Suspense } from 'react';
import { MemoryRouter, Route, Routes } from 'react-router';
import { expect, it } from 'vitest';
import { useLeave } from './useLeave';

const Login = () => {
  const [isLeaving, leaveFor] = useLeave();
  return (
    <button type="button" disabled={isLeaving} onClick={() => leaveFor('/dashboard')}>
      Login now
    </button>
  );
};

it('holds the screen still until the code of the next one is there', async () => {
  let arrive = (_: { default: () => string }) => {};
  const Dashboard = lazy(() => new Promise<{ default: () => string }>((settle) => (arrive = settle)));
  render(
    <MemoryRouter initialEntries={['/login']}>
      <Suspense>
        <Routes>
          <Route path="/login" element={<Login />} />
          <Route path="/dashboard" element={<Dashboard />} />
        </Routes>
      </Suspense>
    </MemoryRouter>,
  );
  await userEvent.click(screen.getByRole('button'));
  expect(screen.getByRole<HTMLButtonElement>('button').disabled).toBe(true);
  arrive({ default: () => 'Positions' });
  expect(await screen.findByText('Positions')).toBeTruthy();
});
