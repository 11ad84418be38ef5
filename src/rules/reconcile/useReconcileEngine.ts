import { type QueryClient, useIsMutating, useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { reconcileIsResetKey, reconcileIsResetNowKey, reconcileMutationKey } from '../../execution';
import { useExitMultiplePositions } from '../../execution/page';
import { primaryBrokerKey } from '../../model';
import { useTimeStoreContext } from '../../model/page';
import { useAction } from '../../shell/account/page';
import { reconcileSecondaryBrokers } from './reconcilePass';

const NO_PRIMARY = 'Primary broker not configured.';

/** The pages in which a pass runs. A second one beside it would place every correction again. */
const passing = new WeakSet<QueryClient>();

export const restartCountdown = (cache: QueryClient): void =>
  void cache.setQueryData(reconcileIsResetNowKey, (present) => !present);

/** Runs one pass; asked while another runs, it does nothing. */
export const useReconcileEngine = () => {
  const cache = useQueryClient();
  const { mutateAsync: placeOrderLegs } = useExitMultiplePositions();
  const { setIsReconcileDone } = useTimeStoreContext();

  const engine = useAction(
    reconcileMutationKey,
    async ({ isAutoReconcile }: { isAutoReconcile: boolean }) => {
      if (passing.has(cache)) return;
      passing.add(cache);
      try {
        const primary = cache.getQueryData(primaryBrokerKey);
        if (!primary) {
          enqueueSnackbar(NO_PRIMARY, { variant: 'error' });
          throw new Error(NO_PRIMARY);
        }
        await reconcileSecondaryBrokers(cache, primary, placeOrderLegs, isAutoReconcile);
        cache.setQueryData(reconcileIsResetKey, false);
      } finally {
        passing.delete(cache);
        setIsReconcileDone(true);
        restartCountdown(cache);
      }
    },
  );
  return { ...engine, reconcileLoading: useIsMutating({ mutationKey: reconcileMutationKey }) > 0 };
};
