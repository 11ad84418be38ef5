// @vitest-environment jsdom
import { fireEvent, screen, waitFor } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { openPage } from '../../dashboard/testing/openPage';
import { mtmKey } from '../../execution';
import type { BrokerAccount } from '../../model';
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
