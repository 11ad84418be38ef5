// @vitest-environment jsdom
import { fireEvent, screen, waitFor } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { openPage } from '../../dashboard/testing/openPage';
import { mtmKey } from '../../execution';
import { type BrokerAccount, type PositionsStoryRow, positionsStoryKey } from '../../model';
import { BrokerFieldDialog } from './BrokerFieldDialog';

it('takes a limit on the MTM of an account that is off, whose positions nobody reads', async () => {
  const account = { id: 2, copyTradeStatus: 0 } as BrokerAccount;
  const onSave = vi.fn(async () => true);
  const dialog = { account, accounts: [account], onSave, onClose: () => {} };
  const page = await openPage(<BrokerFieldDialog {...dialog} action="SL" />);
  page.cache.setQueryData(mtmKey(2), { data: 0, isUnknown: true });
  fireEvent.change(screen.getByRole('textbox'), { target: { value: '-3000' } });
  fireEvent.click(screen.getByText('Save'));
  await waitFor(() => expect(onSave).toHaveBeenCalledWith({ id: 2, sl: -3000 }));
  page.close();
});

it('says before an account with open positions copies nothing that the exits of the primary leave them open', async () => {
  const account = { id: 2, copyTradeStatus: 1, multiplier: 1 } as BrokerAccount;
  const dialog = { account, accounts: [account], onSave: async () => true, onClose: () => {} };
  const page = await openPage(<BrokerFieldDialog {...dialog} action="Multiplier" />);
  const row = { tradingSymbol: 'NIFTY 18AUG2026 CE 24500', netQuantity: -65 } as PositionsStoryRow;
  page.cache.setQueryData(positionsStoryKey(2), { data: [row] });
  const type = (value: string) =>
    fireEvent.change(screen.getByLabelText('Multiplier'), { target: { value } });
  type('0.5');
  expect(screen.queryByText(/Positions are open/)).toBeNull();
  type('0');
  screen.getByText(/no stop loss, limit or exit of the primary closes them/);
  page.close();
});
