export { isRuleActive, nameArmed, scheduledExits } from './armed/countArmed';
export { endingText, leftOpenText, shiftText, uncopiedText } from './armed/endingTexts';
export { newPrimaryText } from './armed/newPrimary';
export { endedByPaper, tellWhatPaperEnded, tellWhenLive, toPaperText } from './armed/toPaper';
export { useEndingQuestion } from './armed/useEndingQuestion';
export { useNoteForNextStart } from './armed/watchedUntil';
export { isPriceRuleLine } from './descriptions';
export { gainColour } from './display/gainColour';
export { IepTicker, SpotPriceTicker, SyntheticFutureTicker } from './display/headerTickers';
export { NetPremiumLabel, useNetPremium } from './display/NetPremiumLabel';
export { PriceDiffLabel } from './display/PriceDiffLabel';
export { changeAtmLevel, clearAtmLevel, readAtmLevel } from './engines/atmLimits/atmLevels';
export { useAtmPremium, useAtmPremiumNow } from './engines/atmLimits/atmPremium';
export { saveAutoDeltaRule, writeAutoDeltaRule } from './engines/autoDelta/deltaRule';
export { selectedContractName } from './engines/contractOfRule';
export { useEntryPage, watchedPrice } from './engines/entries/entryPage';
export { placeMultilegNow } from './engines/entries/multilegEntry';
export {
  deleteTimeEntryRule,
  dropAppliedTimeRules,
  handleTimeBasedEnterNow,
} from './engines/entries/timeEntry';
export { intervalOf, readStrikeKey, selectedShorts, selectionOf, strikeKeyOf } from './engines/heldPositions';
export { tellPriceMissing } from './engines/optionPrices';
export { placePairEntryOrders } from './engines/pair/pairEngine';
export { computePairDiffValue, pairLegSymbol } from './engines/pair/pairSteps';
export { placePremiumRuleNow } from './engines/premium/premiumEngine';
export { type PremiumKind, premiumKinds } from './engines/premium/premiumKinds';
export { netPremium } from './engines/premium/premiumSteps';
export { isDifferenceRow, storedStrikesOf } from './engines/price/differenceBook';
export { passedLevelRefusal } from './engines/price/passedLevel';
export { addPriceRule, deletePriceRule } from './engines/price/priceBook';
export { validatePriceRule } from './engines/price/validatePriceRule';
export { describeBand, priceTypeOf } from './engines/rolling/bandRules';
export { useRollingFormRules } from './engines/rolling/keepBandRules';
export {
  addRollingRule,
  bandKeyOfRow,
  deleteRule,
  isBandRow,
  rollingMarketOf,
} from './engines/rolling/rollingBook';
export { validateForm } from './engines/rolling/validateForm';
export type { SelectedContract } from './engines/selectedContract';
export { writeSpotLevel } from './engines/spotWise';
export { findAndPrice, useLegsPage } from './engines/steps/legsPage';
export { isSameAs } from './engines/steps/ruleSteps';
export { readStepMarket } from './engines/steps/stepMarket';
export { useBookExit } from './engines/useBookExit';
export { useExitShare } from './engines/useExitShare';
export { useScheduledExit } from './engines/useScheduledExit';
export { useWhenFlat } from './engines/useWhenFlat';
export { mtmWindowData } from './engines/windowFeeders';
export { useIsExitTriggred, useRaiseExitFlag } from './exitFlag';
export { unrealizedMtm } from './mtm/computeBrokerMtm';
export { levelRefusal, MTM_MISSING, mtmForLevels } from './mtm/levelRefusal';
export { useMtmData } from './mtm/mtmHooks';
export { changeMtmRecord, clearMtmLimit, mtmLevelOf, storedMtmRecord } from './mtm/mtmRecords';
export { anchorsAt, seedMtmLimitFromSettings } from './mtm/mtmStopLoss';
export {
  MTM_LIMITS,
  mtmSettingOf,
  saveLastStep,
  saveWithoutMtmLimits,
  useSaveMtmLimits,
} from './mtm/saveMtmLimits';
export { numberedRows } from './numberedRows';
export { refreshPositionValues } from './positionValue/computePositionValue';
export {
  useNetValueTotals,
  usePositionValue,
  usePositionValueFromInstrument,
} from './positionValue/positionValue';
export { summarizePositions, sumNetValues } from './positionValue/summarize';
export { RulesRunner } from './RulesRunner';
export { useCancelAllOrder } from './reconcile/cancelAll';
export {
  addMtmMultiplierRule,
  percentOf,
  removeMtmMultiplierRule,
  signedPercent,
  signedRupees,
  toOptionalNumber,
  useAreCopyRulesOffered,
  useIsTradingOnPaper,
} from './reconcile/mtmMultiplierRules';
export { useLogInAccount } from './reconcile/saveAccount';
export { useManualReconcile } from './reconcile/useManualReconcile';
export { useSafeExit } from './reconcile/useSafeExit';
export { useWhatReloadCutOff } from './reconcile/useWhatReloadCutOff';
export {
  clearPrimaryAccountRules,
  clearRulesOfTradingMode,
  deleteAllRules,
} from './resetRules';
export {
  useAtmRules,
  useAutoDelta,
  useCalendar,
  useChurning,
  useIsResetRules,
  useIsUpdateRolling,
  useMtmHistory,
  useMtmMultiplierRule,
  useMultilegRules,
  usePairRules,
  useRatio,
  useRulesDesc,
  useSLTargetAtmData,
  useSLTargetMTMData,
  useSLTargetPositionData,
  useSpotSlTarget,
  useTimeRule,
} from './ruleEntries';
export { atmEntryRules, multilegRules, pairRules, timeBasedEntryRules } from './ruleLists';
export { beginWithRulesOfMode } from './rulesOfMode';
export { useStopOrderRelease, useSyncBrokerSlOrders } from './stopOrders/stopOrderHooks';
export { forEachIndex, payoffLegs } from './ticks/satelliteWindows';
export { TickRules } from './ticks/TickRules';
export { useOpenSpotWindow } from './ticks/useOpenSpotWindow';
