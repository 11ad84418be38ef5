export { gainColour } from './display/gainColour';
export { IepTicker, SpotPriceTicker, SyntheticFutureTicker } from './display/headerTickers';
export { NetPremiumLabel } from './display/NetPremiumLabel';
export { unrealizedMtm } from './mtm/computeBrokerMtm';
export { useMtm, useMtmData } from './mtm/mtmHooks';
export { changeMtmRecord, clearMtmLimit, storedMtmRecord } from './mtm/mtmRecords';
export { updateMTMPredefine, updateMtmTrailingStopLoss } from './mtm/mtmStopLoss';
export { usePositionValue, usePositionValueFromInstrument } from './positionValue/positionValue';
export { RulesRunner } from './RulesRunner';
export { useManualReconcile } from './reconcile/useManualReconcile';
export { useSafeExit } from './reconcile/useSafeExit';
export { handleResetActiveRules, removeQueryData } from './resetRules';
export {
  useAllRollingRules,
  useAllStraddleRules,
  useAllStrangleRules,
  useAtmRules,
  useAutoDelta,
  useCalendar,
  useChurning,
  useIsResetRules,
  useMtmHistory,
  useMtmMultiplierRule,
  useMultilegRules,
  usePairRules,
  usePriceActionRule,
  usePriceCheckRule,
  useRatio,
  useRollingRule,
  useRulesDesc,
  useSLTargetAtmData,
  useSLTargetMTMData,
  useSLTargetPositionData,
  useSpotSlTarget,
  useTimeRule,
} from './ruleEntries';
export { useSyncBrokerSlOrders } from './stopOrders/stopOrderHooks';
export { forEachIndex, payoffLegs } from './ticks/satelliteWindows';
export { TickRules } from './ticks/TickRules';
