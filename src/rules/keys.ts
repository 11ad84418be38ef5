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
  RangeCheckRange,
  RangeCheckRule,
  RatioRule,
  RollingRule,
  RuleDescription,
  RuleKind,
  StraddleRule,
  StrangleRule,
  TimeBasedEntryRule,
} from './records';

/** The compiler asks `resetRules` for every kind: one that was forgotten there would outlive a full exit. */
const ruleKey =
  <Value>() =>
  <const Key extends readonly [RuleKind, ...InstrumentId[]]>(...key: Key) =>
    cacheKey<Value>()('Rules', ...key);

export const mtmSlTargetKey = (kind: LimitKind) => cacheKey<MtmSlTargetRecord>()('MTM', kind);

export const atmSlTargetKey = (kind: LimitKind) => cacheKey<AtmSlTargetRecord | null>()('ATM', kind);

/** Rolling rules are kept per underlying, under the feed's instrument id of its index. */
export const straddleRulesKey = (indexId: InstrumentId) => ruleKey<StraddleRule[]>()('Straddle', indexId);

export const strangleRulesKey = (indexId: InstrumentId) => ruleKey<StrangleRule[]>()('Strangle', indexId);

/** Null when there is no rule. */
export const rollingRulesKey = (indexId: InstrumentId) => ruleKey<RollingRule[] | null>()('Rolling', indexId);

export const priceCheckRuleKey = (instrumentId: InstrumentId) =>
  ruleKey<PriceCheckRule>()('PriceCheck', instrumentId);

export const priceActionRuleKey = (instrumentId: InstrumentId) =>
  ruleKey<PriceActionRule>()('PriceAction', instrumentId);

/** The range check that has been saved: there is one for all shorts. */
export const rangeCheckKey = ruleKey<RangeCheckRange>()('RangeCheck');

export const rangeCheckRuleKey = (instrumentId: InstrumentId) =>
  ruleKey<RangeCheckRule>()('RangeCheck', instrumentId);

/** How the keys of all entries of one kind of rule begin. */
export const rulesOfKindKey = (kind: RuleKind) => ['Rules', kind] as const;

export const priceDiffRulesKey = ruleKey<PriceDiffRule[]>()('PriceDiff');

/** An empty list while nothing has been saved. */
export const atmEntryRulesKey = ruleKey<{ data: AtmEntryRule[] } | []>()('ATM');

/** Holds at most one rule; an empty list while nothing has been saved. */
export const multilegRulesKey = ruleKey<{ data: MultilegRule[] } | []>()('Multileg');

/** An empty record while nothing has been saved. */
export const pairRulesKey = ruleKey<{ data?: PairRule[] }>()('Pair');

export const timeBasedEntryRulesKey = ruleKey<TimeBasedEntryRule[]>()('TimeBasedEntry');
export const churningRulesKey = ruleKey<ChurningRule[]>()('Churning');
export const calendarRulesKey = ruleKey<CalendarRule[]>()('Calendar');
export const ratioRulesKey = ruleKey<RatioRule[]>()('Ratio');
export const mtmMultiplierRulesKey = ruleKey<MtmMultiplierRule[]>()('MtmMultiplier');
export const autoDeltaRuleKey = ruleKey<AutoDeltaRule | null>()('AutoDelta');

export const ruleDescriptionsKey = cacheKey<RuleDescription[]>()('Rules', 'Descriptions');

/** True from the moment a rolling band has moved until the form has taken over its new bounds. */
export const isUpdatedRollingKey = cacheKey<boolean>()('Rules', 'isUpdatedRolling');

/** True for 100 ms while all rules are reset. */
export const isResetRulesKey = cacheKey<boolean>()('isResetRules');

/** How the keys of all stop losses and targets of positions begin. */
export const slTargetFamilies = [['sl'], ['target']] as const;

export const positionValueKey = cacheKey<PositionValueSummary>()('positionValue');

export const underlyingPositionValueKey = (underlying: string) =>
  cacheKey<PositionValueSummary>()('positionValue', underlying);

/** True while an exit of all positions runs or cools down. */
export const isExitTriggredKey = cacheKey<boolean>()('isExitTriggred');
