export { MTMPrice } from './mtmCard/MTMPrice';
export { PriceRulesContext, PriceRulesProvider } from './PriceRulesProvider';
export { useResetSettings } from './resetSettings';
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
  TimeBasedEntry,
} from './unbuilt';
export { useInstrumentExpiry } from './useInstrumentExpiry';
