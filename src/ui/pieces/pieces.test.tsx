// @vitest-environment jsdom
import FormControlLabel from '@mui/material/FormControlLabel';
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { createMemoryRouter, RouterProvider } from 'react-router';
import { afterEach, expect, it, vi } from 'vitest';
import { CommonDialog } from './CommonDialog';
import { HedgeSwitch } from './HedgeSwitch';
import { InfoInlineLabel } from './InfoLabel';
import { InputComponent } from './InputComponent';
import { NotFound } from './NotFound';
import { a11yProps, TabPanel } from './TabPanel';

afterEach(cleanup);

it('asks for confirmation, and cancels through onClose', async () => {
  const [onClose, onConfirm] = [vi.fn(), vi.fn()];
  render(
    <CommonDialog open onClose={onClose} title="Confirm Delete" content="Sure?" onConfirm={onConfirm} />,
  );
  expect(screen.getByRole('dialog', { name: 'Confirm Delete' }).textContent).toContain('Sure?');

  await userEvent.click(screen.getByRole('button', { name: 'Cancel' }));
  expect(onClose).toHaveBeenCalledOnce();
  await userEvent.keyboard('{Escape}');
  expect(onClose).toHaveBeenCalledTimes(2);
  await userEvent.click(screen.getByRole('button', { name: 'Confirm' }));
  expect(onConfirm).toHaveBeenCalledOnce();
});

it('cannot be confirmed twice', () => {
  render(<CommonDialog open onClose={vi.fn()} title="Wait" content="…" cancelLabel="" isPending />);
  const [only, ...others] = screen.getAllByRole<HTMLButtonElement>('button');
  expect(only?.disabled).toBe(true);
  expect(others).toEqual([]);
  expect(screen.getByRole('progressbar')).toBeTruthy();
});

it('says what is wrong with a field, and where', () => {
  const errors = { email: 'Email is required', city: 'City is required' };
  render(
    <InputComponent name="email" label="Email" value="" onChange={vi.fn()} errors={errors} isRequired />,
  );
  const field = screen.getByLabelText<HTMLInputElement>('Email*');
  expect(field.getAttribute('aria-invalid')).toBe('true');
  expect(document.getElementById(field.getAttribute('aria-describedby')!)?.textContent).toBe(
    'Email is required',
  );
});

it('shows the help of a switch without turning it', async () => {
  render(
    <FormControlLabel
      control={<HedgeSwitch />}
      label={<InfoInlineLabel label="Hide PnL" info="Hides profit and loss." />}
    />,
  );
  const toggle = screen.getByRole<HTMLInputElement>('switch', { name: 'Hide PnL' });
  await userEvent.click(screen.getByLabelText('Hides profit and loss.'));
  expect(toggle.checked).toBe(false);
  await userEvent.click(screen.getByText('Hide PnL'));
  expect(toggle.checked).toBe(true);
});

it('mounts only the panel of the selected tab', () => {
  render(
    [1, 2].map((index) => (
      <TabPanel key={index} value={2} index={index}>
        Panel {index}
      </TabPanel>
    )),
  );
  const shown = screen.getByRole('tabpanel');
  expect(shown.textContent).toBe('Panel 2');
  expect(a11yProps(2)).toEqual({ id: shown.getAttribute('aria-labelledby'), 'aria-controls': shown.id });
  expect(screen.queryByText('Panel 1')).toBeNull();
});

it('leads from an unknown address to the dashboard', async () => {
  const router = createMemoryRouter(
    [
      { path: '/dashboard', element: 'Dashboard' },
      { path: '*', element: <NotFound /> },
    ],
    { initialEntries: ['/nowhere'] },
  );
  render(<RouterProvider router={router} />);
  screen.getByRole('heading', { name: 'Oops! Page Not Found' });
  await userEvent.click(screen.getByRole('link', { name: 'Return Home' }));
  expect(await screen.findByText('Dashboard')).toBeTruthy();
});
