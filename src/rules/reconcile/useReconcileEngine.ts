import { enqueueSnackbar } from 'notistack';
import { reconcileMutationKey } from '../../execution/keys';
import { useAction } from '../../shell/account/page';

/** Stands here until the reconcile engine does. */
export const useReconcileEngine = () => {
  const engine = useAction(reconcileMutationKey, async (_: { isAutoReconcile: boolean }): Promise<void> => {
    enqueueSnackbar('Reconciling accounts is not built yet.', { variant: 'error' });
  });
  return { ...engine, reconcileLoading: engine.isPending };
};
