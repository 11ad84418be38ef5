import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useRef } from 'react';
import { reconcileIsResetKey } from '../../execution';
import { restartCountdown, useReconcileEngine } from './useReconcileEngine';

const DELAY_MS = 200;

/** The reconcile engine with `reconcile`, which runs it at the user's wish, once for several quick presses. */
export const useManualReconcile = () => {
  const cache = useQueryClient();
  const engine = useReconcileEngine();
  const waiting = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(waiting.current), []);

  const run = () => {
    restartCountdown(cache);
    cache.setQueryData(reconcileIsResetKey, false);
    engine.mutate({ isAutoReconcile: false });
  };
  const reconcile = () => {
    clearTimeout(waiting.current);
    waiting.current = setTimeout(run, DELAY_MS);
  };
  return { ...engine, reconcile };
};
