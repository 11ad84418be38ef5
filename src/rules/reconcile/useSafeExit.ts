import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { failedBrokersKey, stopOrderPlacementKey } from '../../execution/keys';
import type { BrokerAccount } from '../../model';
import { useCacheEntry } from '../../model/page';

/** Stands here until the safe exit does. */
export const useSafeExit = () => {
  const cache = useQueryClient();
  const { data: failedBrokers = [] } = useCacheEntry(failedBrokersKey);

  const executeSafeExit = ({ id }: BrokerAccount, _clearSlTarget?: boolean): void => {
    cache.setQueryData(stopOrderPlacementKey, (stopped) => ({ ...stopped, [id]: false }));
    enqueueSnackbar('The safe exit is not built yet.', { variant: 'error' });
  };
  const handleManualCancel = ({ id }: BrokerAccount): void => {
    cache.setQueryData(failedBrokersKey, (failed) => failed?.filter(({ broker }) => broker.id !== id));
  };
  return { executeSafeExit, failedBrokers, handleManualRetry: executeSafeExit, handleManualCancel };
};
