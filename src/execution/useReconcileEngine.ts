import { enqueueSnackbar } from 'notistack';
import { useAction } from '../shell/account/page';
import { reconcileMutationKey } from './keys';

/** Stands here until the reconcile engine does. */
export const useReconcileEngine = () => {
  const engine = useAction(reconcileMutationKey, async (_: { isAutoReconcile: boolean }): Promise<void> => {
    enqueueSnackbar('Reconciling accounts is not built yet.', { variant: 'error' });
  });
  return { ...engine, reconcileLoading: engine.isPending };
};
