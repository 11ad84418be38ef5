import { useEffect, useState, useSyncExternalStore } from 'react';
import { useIndexMetricsRecorder } from '../marketdata/page';
import { useBrokerMtmSlTargetExit } from './engines/accountLimits';
import { useAtmLimits } from './engines/atmLimits/useAtmLimits';
import { useDeltaExecuation } from './engines/autoDelta/deltaEngine';
import { useAtmRuleExecution } from './engines/entries/atmEntry';
import { useMultilegRuleExecution } from './engines/entries/multilegEntry';
import { useTimeBasedEntryExecution } from './engines/entries/timeEntry';
import { useMtmMultiplierRuleRunner } from './engines/mtmMultiplierRunner';
import { usePairRuleExecution } from './engines/pair/pairEngine';
import {
  useCalendarRuleExecution,
  useChurningRuleExecution,
  useRatioRuleExecution,
} from './engines/premium/premiumEngine';
import { usePriceRuleKeeping } from './engines/price/keepPriceRules';
import { useRangeCheckRuleExecution } from './engines/price/rangeCheck';
import { useAutoReconcileTimer } from './engines/reconcileCountdown';
import { useBandRuleKeeping } from './engines/rolling/keepBandRules';
import { useRollingRuleExecution } from './engines/rolling/rollingEngine';
import { useSpotWiseSlTargetExecution } from './engines/spotWise';
import { useBrokerSlVerify } from './stopOrders/stopOrderHooks';

/** In the order in which their passes start. Each is drawn by itself: what moves one does not run the others. */
const engines: Record<string, () => void> = {
  useTimeBasedEntryExecution,
  useMtmMultiplierRuleRunner,
  useAtmRuleExecution,
  useMultilegRuleExecution,
  usePairRuleExecution,
  useChurningRuleExecution,
  useCalendarRuleExecution,
  useBrokerSlVerify,
  useDeltaExecuation,
  useRatioRuleExecution,
  useSpotWiseSlTargetExecution,
  useAutoReconcileTimer,
  useBrokerMtmSlTargetExit,
  useAtmLimits,
  useBandRuleKeeping,
  usePriceRuleKeeping,
  useRangeCheckRuleExecution,
  useRollingRuleExecution,
  useIndexMetricsRecorder,
};

/** Each header bar brings a runner. The one that has been there longest runs the rules, the others stand by. */
const runners: symbol[] = [];
const listeners = new Set<() => void>();

const listen = (listener: () => void): (() => void) => {
  listeners.add(listener);
  return () => listeners.delete(listener);
};
const tell = (): void => {
  for (const listener of listeners) listener();
};

/** Runs the rule engines while it is mounted, once in the page however often it is. Shows nothing. */
export const RulesRunner = () => {
  const [self] = useState(() => Symbol('runner'));
  const isOnDuty = useSyncExternalStore(listen, () => runners[0] === self);
  useEffect(() => {
    runners.push(self);
    tell();
    return () => {
      runners.splice(runners.indexOf(self), 1);
      tell();
    };
  }, [self]);
  if (!isOnDuty) return null;
  return Object.entries(engines).map(([name, useEngine]) => <Engine key={name} useEngine={useEngine} />);
};

const Engine = ({ useEngine }: { useEngine: () => void }) => {
  useEngine();
  return null;
};
