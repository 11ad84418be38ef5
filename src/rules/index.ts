export { generateId } from './generateId';
export {
  atmEntryRulesKey,
  atmSlTargetKey,
  churningRulesKey,
  isExitTriggredKey,
  isResetRulesKey,
  isUpdatedRollingKey,
  mtmSlTargetKey,
  ruleDescriptionsKey,
  timeBasedEntryRulesKey,
} from './keys';
export { readQtyCode } from './quantityCode';
export { findCorrections, lotSizes } from './reconcile/corrections';
export type { LimitKind, PremiumRule, StrikeChoice } from './records';
export {
  type AtmEntryRule,
  type AtmSlTargetRecord,
  AUTO_DELTA_METHODS,
  AUTO_SHIFT,
  type AutoDeltaRule,
  type ChurningRule,
  DELTA_CHECKS,
  type EntryStrikeType,
  type MtmMultiplierRule,
  type MtmQtyCode,
  type MtmSlTargetRecord,
  type MultilegRule,
  type PairRule,
  type PairRuleLeg,
  type PositionValueSummary,
  PRICE_OPTIONS,
  type PremiumRuleLeg,
  ROLLING_OPTIONS,
  type RollingRule,
  type RollingRuleRow,
  type RuleDescription,
  type RuleKind,
  type SecondaryBrokerRuleAction,
  SHIFT_MODES,
  STRIKE_TYPES,
  type StraddleRule,
  type StrangleRule,
  type TimeBasedEntryRule,
} from './records';
export { marked } from './ruleMark';
export {
  storedAtmEntryRules,
  storedChurningRules,
  storedMtmSlTarget,
  storedRollingRules,
  storedTimeBasedEntryRules,
} from './storedKeys';
export { isValidStrikeValue, strikeFromOffsetLabel } from './strikeLabels';
export { readNumber } from './typedNumbers';
