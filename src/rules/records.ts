import type { OrderLeg } from '../execution';
import type { InstrumentId, Side, TradingSymbol } from '../model';
import type { RuleMark } from './ruleMark';

type OptionType = 'CE' | 'PE';

/** Number that a form keeps as it was typed; engines convert it before use. */
type TypedNumber = string | number;

/** Second element of a rule's cache key. */
export type RuleKind =
  | 'ATM'
  | 'Multileg'
  | 'Pair'
  | 'Churning'
  | 'Calendar'
  | 'Ratio'
  | 'AutoDelta'
  | 'PriceCheck'
  | 'PriceAction'
  | 'PriceDiff'
  | 'RangeCheck'
  | 'Rolling'
  | 'Straddle'
  | 'Strangle'
  | 'TimeBasedEntry'
  | 'MtmMultiplier';

/** Which of the two limits on the MTM or on the ATM straddle premium. */
export type LimitKind = 'SL' | 'Target';

/** A strike and its underlying: "24000-NIFTY". */
export type StrikeKey = string;

/** A strike relative to the ATM strike: "ATM", "OTM+2", "ITM-1". */
export type StrikeOffsetLabel = string;

/**
 * A fraction ("1", "0.75", "0.67", "0.5", "0.33", "0.25") to exit; the same followed by " A" to add; or "1 B", "1 S",
 * "1 L" to exit the bought, sold or losing positions.
 */
export type MtmQtyCode = string;

/** The lowest and the highest MTM that an account has had on a day, in rupees. */
export interface MtmRange {
  /** The day as `utcDay` writes it. */
  day: string;
  low: number;
  high: number;
}

/** By account. Earlier versions kept only the day on which a stop loss had locked a profit. */
export type MtmRanges = Record<string, MtmRange | string>;

/** Stop-loss or target on the MTM of the whole primary account, in rupees. */
export interface MtmSlTargetRecord {
  value?: string | number | null;
  isManual?: boolean;
  qty?: MtmQtyCode;
  /** Stop-loss only, as the four fields below. */
  trailing?: boolean;
  slAnchorMtm?: number | null;
  highestMtmSeen?: number | null;
  /** The trading day on which `slAnchorMtm` and `highestMtmSeen` were set to the MTM of the moment. */
  anchoredOn?: string;
  /** Milliseconds since 1970. */
  lastTrailedAt?: number;
}

/** Ends a limit when it is spread over the limit's record. The quantity code stays for the next limit. */
export const ENDED_MTM_LIMIT = {
  value: null,
  isManual: true,
  slAnchorMtm: null,
  highestMtmSeen: null,
  trailing: false,
} satisfies MtmSlTargetRecord;

/** "E" (exit), "A" (add) or "IE" (exit the selected underlying), a blank and a decimal fraction. */
export type AtmQtyCode = string;

/** Stop-loss or target on the ATM straddle premium. */
export interface AtmSlTargetRecord {
  /** The contract whose premium the limit watches, such as "NIFTY 11AUG2026". The limit ends with it. */
  contract?: string;
  value?: string | null;
  isManual?: boolean;
  qty?: AtmQtyCode;
  /** Stop-loss only, as the two fields below. */
  trailing?: boolean;
  slAnchorAtm?: number | null;
  lowestAtmSeen?: number | null;
}

interface RollingBand {
  upperBound: number;
  lowerBound: number;
  /** Whether the band is compared with the synthetic futures price; else with the index spot. */
  isSynth: boolean;
  /** How far the new band reaches from the broken bound after a roll. */
  nextInterval: number;
  /** Points by which the strikes move on a roll. */
  shiftingPoints: number;
}

interface RollingPair extends RollingBand {
  /** The contract with which the rule ends, such as "NIFTY 11AUG2026". */
  contract?: string;
  /** The bound that was broken. After a roll it is the centre of the band. */
  currentAtm?: number;
  /** Set by the engine as soon as it rolls the positions. */
  isApplied?: boolean;
  appliedAction?: 'UP' | 'DOWN';
}

/** Rolls the short call and put of one strike. */
export interface StraddleRule extends RollingPair {
  strike: StrikeKey;
}

/** Rolls a short call and a short put of two strikes. */
export interface StrangleRule extends RollingPair {
  ceStrike: StrikeKey;
  peStrike: StrikeKey;
}

/** What a row of the rolling form stands for. `ALL` rolls all positions of a type, `HALF_INTERVAL` is "S 1/2". */
export const ROLLING_OPTIONS = { STRADDLE: '1', STRANGLE: '2', ALL: '3', HALF_INTERVAL: '4' } as const;

/** Rolls every position of an option type and side. */
export interface RollingRule extends RollingBand {
  instrumentName: string;
  transType?: 'Sell' | 'Buy' | 'All';
  derivativeType?: OptionType | 'All';
  /** How the first band of an "S 1/2" rule is centred. */
  roundoff?: 'ATM Strike' | 'Current Price';
  selectedRollingOption: typeof ROLLING_OPTIONS.ALL | typeof ROLLING_OPTIONS.HALF_INTERVAL;
  /** "S 1/2" only: how often the band has moved so far. */
  triggerCount?: number;
  /** The rolls that the rule has put off, since they would have closed a hedge of the trader's. */
  waiting?: WaitingRoll[];
}

interface WaitingRoll {
  tradingSymbol: TradingSymbol;
  quantity: number;
  /** How many rolls the position is behind: upward if above 0, else downward. */
  rolls: number;
}

/** One row of the rolling rules form. A saved row stands for a rule. */
export interface RollingRuleRow {
  /** "1", "2", ... */
  id: string;
  selectedRollingOption: (typeof ROLLING_OPTIONS)[keyof typeof ROLLING_OPTIONS];
  /** The underlying. The field is stored under this misspelled name. */
  istrumentName: string;
  /** Empty while no strike is chosen, as are the strikes of the strangle. */
  rollingStraddleStrike: StrikeKey;
  ceRollingStrangleStrike: StrikeKey;
  peRollingStrangleStrike: StrikeKey;
  upperBound: string;
  lowerBound: string;
  isSynth: 'Spot' | 'Synthetic';
  /** The row of a stored straddle or strangle has no side, that of a strangle no type either. */
  transType?: 'Sell' | 'Buy' | 'All';
  derivativeType?: OptionType | 'All';
  nextInterval: string;
  shiftingPoints: string;
  roundoff: 'ATM Strike' | 'Current Price';
  /** The row has been saved. */
  isDisabled?: boolean;
}

/** What a row of the price form stands for. */
export const PRICE_OPTIONS = { CHECK: '1', ACTION: '2', DIFFERENCE: '3', RANGE_CHECK: '4' } as const;

interface PriceRuleProgress {
  isApplied?: boolean;
  /** Signed quantity of the position when the rule fired. */
  netQuantity?: number;
  /** Strike to sell again after the exit. */
  targetStrike?: number;
  /** How many units of the option have been bought today once the exit has filled. */
  boughtOnceExited?: number;
}

interface ShortPositionRule extends PriceRuleProgress {
  strike: string;
  /** The underlying. */
  instrument: string;
  derivativeType: OptionType;
}

export interface PriceCheckRule extends ShortPositionRule {
  /** Option price at which the rule fires. */
  target: string;
}

export interface PriceActionRule extends ShortPositionRule {
  range: string;
  upperBound: number;
  lowerBound: number;
}

/** Watches the difference between the prices of a short call and a short put. */
export interface PriceDiffRule {
  target: number;
  /** In points, or in percent of the cheaper leg. */
  type: 'Net' | 'Percentage';
  ceStrike: StrikeKey;
  peStrike: StrikeKey;
  ceInstrumentId: InstrumentId;
  peInstrumentId: InstrumentId;
  isApplicable: boolean;
  /** The difference when the rule was written. */
  currentDiff: number;
  instrumentName?: string;
  isApplied?: boolean;
  /** Milliseconds since 1970. */
  appliedTime?: number;
}

/** A short whose strike comes as near to the ATM strike as `from`, or as far away, is rolled to the distance `to`. */
export interface RangeCheckRange {
  from: StrikeOffsetLabel;
  to: StrikeOffsetLabel;
}

/** The range check of one short. The engine may create one that holds `isApplied` alone. */
export interface RangeCheckRule extends Partial<RangeCheckRange> {
  isApplied?: boolean;
}

/** How a rule names its strikes: by distance from the ATM strike, by premium, or by the strikes themselves. */
export const STRIKE_TYPES = { OFFSET: '1', PREMIUM: '2', STRIKE: '3' } as const;

export type EntryStrikeType = (typeof STRIKE_TYPES)[keyof typeof STRIKE_TYPES];

export type StrikeChoice = Pick<AtmEntryRule, 'strikeType' | 'ceStrike' | 'peStrike'>;

export interface AtmEntryRule {
  id: string;
  /** The contract that the rule trades, such as "NIFTY 11AUG2026". The rule ends with it. */
  contract?: string;
  /** The watched price: ATM straddle value, index spot or synthetic futures price. */
  entryType: 'ATM' | 'SPOT' | 'SYNT_FUT';
  strikeType: EntryStrikeType;
  /** With "None", "0" or "" the rule has no leg on this side. */
  ceStrike: string;
  peStrike: string;
  straddleStrike: StrikeOffsetLabel;
  orderSide: Side;
  quantity: number;
  hedgeFlag: boolean;
  /** The price at which the rule fires; empty while the rule is not armed. */
  atmEntryPrice: string;
  /** The watched price when the rule was saved. */
  atmAmount: number;
  isActive: boolean;
}

export interface MultilegRule {
  id: string;
  /** The contract that the rule trades, such as "NIFTY 11AUG2026". The rule ends with it. */
  contract?: string;
  straddleStrike: StrikeOffsetLabel;
  /** Strikes on each side, 1 to 9. */
  strikeNumber: TypedNumber;
  atmEntryPrice: TypedNumber;
  /** The ATM straddle value when the rule was saved. */
  atmAmount: number;
  quantity: number;
  orderSide: Side;
  hedgeFlag: boolean;
}

export interface TimeBasedEntryRule {
  /** Place in the list, from "1". */
  id: string;
  strikeType: EntryStrikeType;
  orderSide: Side;
  /** With "None", "0" or "" the rule has no leg on this side. */
  ceStrike: string;
  peStrike: string;
  qty: TypedNumber;
  /** "09:20:00 AM" */
  time: string;
  /** When the rule was saved, in milliseconds since 1970. The rule is meant for that day alone. */
  addedAt?: number;
  isApplied?: boolean;
  /** Set when the rule is applied. */
  mark?: RuleMark;
}

export interface PairRuleLeg {
  id: string;
  symbol: 'NIFTY' | 'SENSEX';
  orderSide: Side;
  strike: StrikeOffsetLabel;
  /** In units. */
  quantity: number;
  derivativeType: OptionType;
}

/** Trades the spread between the ATM straddle values of NIFTY and SENSEX. */
export interface PairRule {
  id: string;
  /** At most 6 characters. */
  ruleName?: string;
  /** The contracts whose straddles the rule compares, such as "NIFTY 11AUG2026". It ends with the first of them. */
  contracts?: string[];
  predictedSymbol: 'NIFTY' | 'SENSEX';
  predictedAtm: TypedNumber;
  multiplier: number;
  entryPrice: TypedNumber;
  sl?: TypedNumber;
  target?: TypedNumber;
  average?: TypedNumber;
  /** "A" and the percentage of the entry quantity that one averaging step adds: "A 50". */
  avgQty: string;
  bookProfit: boolean;
  positions: PairRuleLeg[];
  /** The orders sent at entry. */
  activePositions: OrderLeg[];
  /** The orders of one averaging step. */
  averagePositions: OrderLeg[];
  isEntryDone?: boolean;
  entryCount?: number;
  lastAveragePrice?: TypedNumber;
  averageCount?: number;
  mark: RuleMark;
}

/** One leg of a churning, calendar or ratio rule. */
export interface PremiumRuleLeg {
  /** `STRIKE_TYPES.OFFSET`: `strike` is the signed distance from the ATM strike, in points; else the strike itself. */
  strikeType: string;
  strike: number;
  tradingSymbol: string;
  instrumentId: InstrumentId;
  orderSide: Side;
  /** In units; calendar and ratio rules. */
  qty?: number;
  /** Ratio rules. */
  ratio?: string;
  /** Which of the rule's two ratios this leg has. Needed to clone the rule. */
  ratioOf?: 'ratioA' | 'ratioB';
}

/** A set of legs traded on their net premium. */
export interface CalendarRule {
  formData: PremiumRuleLeg[];
  entryPrice: number;
  stopLoss: number | null;
  average: number | null;
  /** Size of one averaging step: units for calendar rules, lots for the others. */
  multiplier: number | null;
  currentPremium: number;
  target: number | null;
  bookProfit: boolean;
  isEntryDone?: boolean;
  /** Level of the last averaging step. This field and the next are stored under misspelled names. */
  lastAvaragePoint?: number | null;
  avarageCount?: number;
  mark: RuleMark;
}

export interface RatioRule extends CalendarRule {
  ratioA: string;
  ratioB: string;
  /** In lots. */
  qty: TypedNumber;
}

export interface ChurningRule extends CalendarRule {
  lotSize: number;
  /** Averaging and booking orders so far. */
  totalOrderCount?: number;
  /** Units per leg that the entry was sent with. */
  entryQuantity?: number;
}

/** A rule of any of these three kinds. */
export type PremiumRule = CalendarRule & Partial<ChurningRule & RatioRule>;

export const AUTO_DELTA_METHODS = {
  ADDITIONAL_SELL: '1',
  ADDITIONAL_BUY: '2',
  SYNTHETIC: '3',
  SPREAD: '4',
  SHIFTING: '5',
} as const;

/** What auto delta watches: the delta, or a band round the spot or round the synthetic futures price. */
export const DELTA_CHECKS = { DELTA: '1', SPOT: '2', SYNTHETIC: '3' } as const;

export const SHIFT_MODES = { RISKING_ON: '1', RISKING_OFF: '2' } as const;

/** The choice to shift by as many strikes as it takes. The other choices are numbers of strikes. */
export const AUTO_SHIFT = '4';

/**
 * Keeps call and put premium of the selected underlying in balance. "Delta" is the difference of their net
 * values in percent of the smaller one.
 */
export interface AutoDeltaRule {
  method: (typeof AUTO_DELTA_METHODS)[keyof typeof AUTO_DELTA_METHODS];
  checkMethod: (typeof DELTA_CHECKS)[keyof typeof DELTA_CHECKS];
  /** Thresholds of the delta, or points above and below the price. */
  fromDelta: string;
  fromDeltaPE: string;
  /** The delta to reach when the call side, or the put side, is heavy. */
  toDelta: string;
  toDeltaPE: string;
  strikeType: EntryStrikeType;
  strike: string;
  premiumOne: string;
  premiumTwo: string;
  maxQty: string;
  shiftingMethod: (typeof SHIFT_MODES)[keyof typeof SHIFT_MODES];
  shiftingStrike: '1' | '2' | '3' | typeof AUTO_SHIFT;
  maxShiftStrike: StrikeOffsetLabel;
  /** Executions after which the rule is removed. */
  maxCount: string;
  hedgeFlag: boolean;
  /** The band round the price; 0 for a rule by delta, empty before the rule is saved. */
  upperBound: number | '';
  lowerBound: number | '';
  currentCount?: number;
  /** Whether the last execution ended far from its target. */
  isNeedRecheck?: boolean;
}

export type SecondaryBrokerRuleAction = 'SET_MULTIPLIER' | 'ENABLE_AND_SET_MULTIPLIER' | 'EXIT_ALL';

/** Changes how a family account copies once the primary's MTM reaches a level. */
export interface MtmMultiplierRule {
  /** Place in the list, from "1". */
  id: string;
  primaryMargin: TypedNumber;
  /** The level is rupees, or a percentage of `primaryMargin`. */
  reachType: 'MTM' | 'PERCENT';
  reachPercentage: TypedNumber;
  targetMtm?: TypedNumber;
  reachValue: TypedNumber;
  /** On which side of the level the rule fires. */
  direction?: 'ABOVE' | 'BELOW';
  initialMtm?: number;
  initialMtmPercentage?: number;
  secondaryBrokerId: TypedNumber;
  secondaryBrokerName: string;
  actionType?: SecondaryBrokerRuleAction;
  secondaryMultiplier: TypedNumber;
  customNifty: boolean;
  niftyMultiplier: TypedNumber | null;
  customSensex: boolean;
  sensexMultiplier: TypedNumber | null;
  isApplied?: boolean;
  /** Whether the rule is saved. The form then shows it read-only. */
  isDisabled?: boolean;
}

/** What a safe exit does besides leaving its account flat. */
export interface SafeExitWishes {
  /** Remove the account's own stop loss and target when it is switched off. */
  clearSlTarget?: boolean;
  /** Switch the account off also when it holds nothing. */
  switchOffWhenFlat?: boolean;
}

/** A straddle or strangle rule that has ended without the trader's doing. */
export interface EndedRule {
  accountId: number;
  /** The account's label. */
  account: string;
  indexId: InstrumentId;
  outcome: string;
  legs: readonly TradingSymbol[];
}

/** One line of the active-rules list. */
export interface RuleDescription {
  desc: string;
  /** Cache key of the rule's list or record. */
  queryKey: readonly unknown[];
  /** The rule's own key within its kind. */
  strike: string;
}

/** Sums over a positions story, in rupees. */
export interface PositionValueSummary {
  netValue: number;
  netValueCE: number;
  netValuePE: number;
  turnOverValueSell: number;
  turnOverValueBuy: number;
  turnOverValue: number;
  /** Booked value. */
  avgPosValue: number;
  avgPosValueCE: number;
  avgPosValuePE: number;
}

/** The sums over chosen instruments carry no booked value. */
export type InstrumentsValueSummary = Omit<
  PositionValueSummary,
  'avgPosValue' | 'avgPosValueCE' | 'avgPosValuePE'
>;
