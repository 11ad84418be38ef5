import { enqueueSnackbar } from 'notistack';
import { type Dispatch, memo } from 'react';
import { BulkMultiplierModal } from '../../brokers/page';
import type { BrokerMultiplierUpdate, BrokerWisePositions } from '../../execution';
import { useUpdateMultipleBroker } from '../../execution/page';
import { catchErrors, reasonOf } from '../../gateway';
import type { ContractExpirations } from '../../model';
import { ipcBridge } from '../../shell/bridge/page';
import type { WindowEvent } from './windowState';

const FAILED = 'Failed to update multiple broker multipliers';

/** A failure's words for the trader. A failed call has a whole record as its text, which cannot be shown. */
const messageOf = (failure: unknown): string | undefined => {
  const record = catchErrors(failure);
  if (!(record instanceof Error)) return reasonOf(record);
  return failure instanceof Error ? failure.message : undefined;
};

interface BulkMultipliersProps {
  accounts: BrokerWisePositions[];
  contracts: ContractExpirations | undefined;
  dispatch: Dispatch<WindowEvent>;
  onClose: () => void;
}

const Dialog = ({ accounts, contracts, dispatch, onClose }: BulkMultipliersProps) => {
  const { mutateAsync: save } = useUpdateMultipleBroker();
  const persistBulkMultipliers = async (updates: BrokerMultiplierUpdate[]) => {
    dispatch({ is: 'multipliersSet', updates });
    try {
      const reply = await save({ data: updates });
      if (reply?.isError) throw new Error(reply.message);
      enqueueSnackbar('Multiple broker multipliers updated successfully', { variant: 'success' });
    } catch (failure) {
      console.error(`${FAILED}:`, failure);
      enqueueSnackbar(messageOf(failure) || FAILED, { variant: 'error' });
    }
    // The main page trades by its own list of accounts, and saves the multipliers once more.
    ipcBridge()?.send('update-broker-multiplier', updates);
  };
  return (
    <BulkMultiplierModal
      open
      onClose={onClose}
      brokers={accounts}
      indexContractExpirations={contracts}
      onSave={persistBulkMultipliers}
    />
  );
};

/** The bulk dialog, open for as long as it is mounted. New prices do not draw it again, another number of accounts does. */
export const BulkMultipliers = memo(
  Dialog,
  (before, after) => before.accounts.length === after.accounts.length && before.contracts === after.contracts,
);
