import type { InstrumentId } from '../model';
import { cacheKey } from '../model/cache/cacheKey';
import type {
  AtmEntryRule,
  AtmSlTargetRecord,
  AutoDeltaRule,
  CalendarRule,
  ChurningRule,
  LimitKind,
  MtmMultiplierRule,
  MtmSlTargetRecord,
  MultilegRule,
  PairRule,
  PositionValueSummary,
  PriceActionRule,
  PriceCheckRule,
  PriceDiffRule,
  RangeCheckRule,
  RatioRule,
  RollingRule,
  RuleDescription,
  RuleKind,
  StraddleRule,
  StrangleRule,
  TimeBasedEntryRule,
} from './records';

export const mtmSlTargetKey = (kind: LimitKind) => cacheKey<MtmSlTargetRecord>()('MTM', kind);

export const atmSlTargetKey = (kind: LimitKind) => cacheKey<AtmSlTargetRecord | null>()('ATM', kind);

/** Rolling rules are kept per underlying, under the feed's instrument id of its index. */
export const straddleRulesKey = (indexId: InstrumentId) =>
  cacheKey<StraddleRule[]>()('Rules', 'Straddle', indexId);

export const strangleRulesKey = (indexId: InstrumentId) =>
  cacheKey<StrangleRule[]>()('Rules', 'Strangle', indexId);

/** Null when there is none. */
export const rollingRulesKey = (indexId: InstrumentId) =>
  cacheKey<RollingRule[] | null>()('Rules', 'Rolling', indexId);

export const priceCheckRuleKey = (instrumentId: InstrumentId) =>
  cacheKey<PriceCheckRule>()('Rules', 'PriceCheck', instrumentId);

export const priceActionRuleKey = (instrumentId: InstrumentId) =>
  cacheKey<PriceActionRule>()('Rules', 'PriceAction', instrumentId);

export const rangeCheckRuleKey = (instrumentId: InstrumentId) =>
  cacheKey<RangeCheckRule>()('Rules', 'RangeCheck', instrumentId);

/** The beginning of all entries of one kind of rule. */
export const rulesOfKindKey = (kind: RuleKind) => ['Rules', kind] as const;

/** The one description of a range check, for all positions, carries this key. */
export const rangeCheckDescriptionKey = ['Rules', 'RangeCheck'] as const;

export const priceDiffRulesKey = cacheKey<PriceDiffRule[]>()('Rules', 'PriceDiff');

/** An empty list while nothing has been saved. */
export const atmEntryRulesKey = cacheKey<{ data: AtmEntryRule[] } | []>()('Rules', 'ATM');

/** Holds at most one rule; an empty list while nothing has been saved. */
export const multilegRulesKey = cacheKey<{ data: MultilegRule[] } | []>()('Rules', 'Multileg');

/** An empty record while nothing has been saved. */
export const pairRulesKey = cacheKey<{ data?: PairRule[] }>()('Rules', 'Pair');

export const timeBasedEntryRulesKey = cacheKey<TimeBasedEntryRule[]>()('Rules', 'TimeBasedEntry');
export const churningRulesKey = cacheKey<ChurningRule[]>()('Rules', 'Churning');
export const calendarRulesKey = cacheKey<CalendarRule[]>()('Rules', 'Calendar');
export const ratioRulesKey = cacheKey<RatioRule[]>()('Rules', 'Ratio');
export const mtmMultiplierRulesKey = cacheKey<MtmMultiplierRule[]>()('Rules', 'MtmMultiplier');
export const autoDeltaRuleKey = cacheKey<AutoDeltaRule | null>()('Rules', 'AutoDelta');

export const ruleDescriptionsKey = cacheKey<RuleDescription[]>()('Rules', 'Descriptions');

/** True from the moment a rolling band has moved until the form has taken over its new bounds. */
export const isUpdatedRollingKey = cacheKey<boolean>()('Rules', 'isUpdatedRolling');

/** True for 100 ms while all rules are reset. */
export const isResetRulesKey = cacheKey<boolean>()('isResetRules');

/** The beginnings of all entries that a reset of the rules removes, and of those that it blanks. */
export const ruleFamilies = [['ATM'], ['Rules']] as const;

export const slTargetFamilies = [['sl'], ['target']] as const;

export const positionValueKey = cacheKey<PositionValueSummary>()('positionValue');

export const underlyingPositionValueKey = (underlying: string) =>
  cacheKey<PositionValueSummary>()('positionValue', underlying);

/** True while an exit of all positions runs or cools down. */
export const isExitTriggredKey = cacheKey<boolean>()('isExitTriggred');
