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

/** In the order in which their passes start. Each is drawn by itself: what changes one does not run the others. */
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

/** Runs the rule engines while it is mounted. Shows nothing. */
export const RulesRunner = () =>
  Object.entries(engines).map(([name, useEngine]) => <Engine key={name} useEngine={useEngine} />);

const Engine = ({ useEngine }: { useEngine: () => void }) => {
  useEngine();
  return null;
};
