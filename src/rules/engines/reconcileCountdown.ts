import { QueryObserver, useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { reconcileIsResetKey, reconcileIsResetNowKey, reconcileMutationKey } from '../../execution';
import { debounce } from '../../marketdata';
import { setting } from '../../model';
import { useTimeStoreContext } from '../../model/page';
import { useCopyTradingPositions } from '../../orderupdates/page';
import { useUserSettings } from '../../shell/account/page';
import { needsReconcile } from '../reconcile/cachedBooks';
import { useReconcileEngine } from '../reconcile/useReconcileEngine';
import { mayRulesAct } from './mayRulesAct';

/** Without automatic reconciling the countdown runs all the same, to report what is out of line. */
const REPORT_SECONDS = 30;
const REFETCH_LEAD_SECONDS = 3;
const REFETCH_DELAY_MS = 300;
const PASS_DELAY_MS = 500;

interface CountdownEvents {
  show(secondsLeft: number): void;
  /** `prepare` is called shortly before the end, `fire` at the end, both only while rules may act. */
  prepare(): void;
  fire(): void;
}

const createCountdown = (seconds: number, { show, prepare, fire }: CountdownEvents) => {
  let counting: ReturnType<typeof setInterval> | undefined;
  let timeouts: ReturnType<typeof setTimeout>[] = [];
  const stop = () => {
    clearInterval(counting);
    for (const timeout of timeouts) clearTimeout(timeout);
  };
  const end = () => {
    if (!mayRulesAct()) return restart();
    stop();
    show(0);
    fire();
  };
  const restart = (): void => {
    stop();
    let left = seconds;
    show(left);
    counting = setInterval(() => show(Math.max(--left, 0)), 1000);
    timeouts = [
      setTimeout(() => mayRulesAct() && prepare(), Math.max(seconds - REFETCH_LEAD_SECONDS, 0) * 1000),
      setTimeout(end, seconds * 1000),
    ];
  };
  return { restart, stop };
};

/** Starts a pass whenever no account has had an order or a trade for some seconds. */
export const useAutoReconcileTimer = (): void => {
  const cache = useQueryClient();
  const { data: settings } = useUserSettings();
  const { setReconcileTimer, setIsReconcileDone } = useTimeStoreContext();
  const refetchPositions = useEffectEvent(useCopyTradingPositions().refetchAll);
  const { mutate: reconcile } = useReconcileEngine();
  const isPaper = setting(settings, 'isPaperMode');
  const isLive = Boolean(settings) && !isPaper;
  const isAutomatic = setting(settings, 'autoReconcile');
  const reconcileAfter = setting(settings, 'reconcileAfter');

  useEffect(() => {
    if (isPaper) console.log('Auto reconcile disabled — timer stopped.');
  }, [isPaper]);

  useEffect(() => {
    if (!isLive) return;
    const refetch = debounce(() => void refetchPositions(), REFETCH_DELAY_MS);
    const pass = debounce(() => {
      cache.setQueryData(reconcileIsResetKey, false);
      reconcile({ isAutoReconcile: true });
    }, PASS_DELAY_MS);
    const countdown = createCountdown(isAutomatic ? reconcileAfter : REPORT_SECONDS, {
      show: setReconcileTimer,
      prepare: () => needsReconcile(cache) && refetch.ask(),
      fire: () => {
        setIsReconcileDone(false);
        pass.ask();
      },
    });
    // Every write counts. Each negates the value, so two of them between two drawings would look like none.
    const activity = new QueryObserver(cache, { queryKey: reconcileIsResetNowKey, enabled: false });
    const stopWatching = activity.subscribe(() => {
      // The positions may lack the newest order. A pass that has not begun waits for the end of the next countdown.
      pass.cancel();
      if (!cache.isMutating({ mutationKey: reconcileMutationKey })) setIsReconcileDone(true);
      countdown.restart();
    });
    countdown.restart();
    return () => {
      stopWatching();
      countdown.stop();
      refetch.cancel();
      pass.cancel();
      setIsReconcileDone(true);
    };
  }, [cache, isLive, isAutomatic, reconcileAfter, reconcile, setReconcileTimer, setIsReconcileDone]);
};
