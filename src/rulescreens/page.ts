export { MTMPrice } from './mtmCard/MTMPrice';
export { PriceRulesContext, PriceRulesProvider } from './PriceRulesProvider';
export { useResetSettings } from './resetSettings';
export { SLTargetInput } from './slTargetCell/SLTargetInput';
export {
  ActiveCalendar,
  ActiveChurning,
  ActiveRatio,
  ActiveRules,
  ATMStraddlePriceSLTarget,
  AtmRule,
  Calendar,
  Churning,
  MultiLegsEntry,
  Pair,
  Ratio,
  RenderRulesCard,
  SpotWiseSlTarget,
  TimeBasedEntry,
} from './unbuilt';
export { useInstrumentExpiry } from './useInstrumentExpiry';
