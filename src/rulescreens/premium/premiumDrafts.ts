import {
  type ContractExpirations,
  getInstrumentDetails,
  InstrumentIntervals,
  type OptionType,
  optionSymbol,
  readSymbol,
  type TradingSymbol,
} from '../../model';
import {
  marked,
  type PremiumRule,
  type PremiumRuleLeg,
  readNumber,
  STRIKE_TYPES,
  strikeFromOffsetLabel,
} from '../../rules';
import type { PremiumLegDraft } from '../records';
import { LEVELS, type Level, type PremiumScreen } from './premiumScreens';

const { OFFSET } = STRIKE_TYPES;

/** A row of the form, which always has a contract. */
export type LegRow = PremiumLegDraft & { instrumentName: string; instrumentExpiry: string };

/** All that a form holds beside its legs, as it was typed. */
export interface PremiumFields extends Record<Level, string> {
  bookProfit: boolean;
  /** Only ratio rules have this field and the next two. */
  lots: string;
  ratioA: string;
  ratioB: string;
}

export const blankFields: PremiumFields = {
  entryPrice: '0',
  stopLoss: '',
  target: '',
  average: '',
  multiplier: '',
  bookProfit: false,
  lots: '1',
  ratioA: '',
  ratioB: '',
};

export const renumbered = (rows: LegRow[]): LegRow[] =>
  rows.map((row, place) => ({ ...row, id: String(place + 1) }));

/** Points from the ATM strike; out of the money is upward for a call and downward for a put. */
const offsetOf = ({ strike, instrumentName, derivativeType }: LegRow): number =>
  strikeFromOffsetLabel(strike, 0, InstrumentIntervals[instrumentName] ?? 0, derivativeType);

const strikeOffsetLabel = (offset: number, type: OptionType, interval: number): string => {
  const steps = (type === 'CE' ? offset : -offset) / interval;
  if (!steps) return 'ATM';
  return steps > 0 ? `OTM+${steps}` : `ITM${steps}`;
};

export const symbolOf = (row: LegRow, atmStrike: number): TradingSymbol =>
  optionSymbol(
    { underlying: row.instrumentName, expiry: row.instrumentExpiry },
    row.derivativeType,
    row.strikeType === OFFSET ? atmStrike + offsetOf(row) : row.strike,
  );

export const lotOfRow = (contracts: ContractExpirations, row: LegRow): number =>
  getInstrumentDetails(contracts, row.instrumentName, row.instrumentExpiry).LotSize;

/** The row after a change. Another underlying, or another way of naming the strike, begins at the money. */
export const changedRow = (
  row: LegRow,
  change: Partial<LegRow>,
  contracts: ContractExpirations,
  atmStrikeOf: (underlying: string) => number,
): LegRow => {
  const next = { ...row, ...change };
  if (change.instrumentName) next.instrumentExpiry = contracts[change.instrumentName]?.[0]?.expiry ?? '';
  if (change.instrumentName || change.strikeType) {
    next.strike = next.strikeType === OFFSET ? 'ATM' : String(atmStrikeOf(next.instrumentName));
  }
  return next;
};

const storedLeg = (
  screen: PremiumScreen,
  row: LegRow,
  lots: string,
  contracts: ContractExpirations,
): PremiumRuleLeg => {
  const { strikeType, tradingSymbol, instrumentId, orderSide, ratio, ratioOf } = row;
  const strike = strikeType === OFFSET ? offsetOf(row) : Number(row.strike);
  const leg = { strikeType, strike, tradingSymbol, instrumentId, orderSide };
  if (screen.sizedBy === 'distance') return leg;
  if (screen.sizedBy === 'quantity') return { ...leg, qty: Number(row.qty) || 0 };
  const lot = getInstrumentDetails(contracts, row.instrumentName).LotSize;
  return { ...leg, qty: Number(ratio) * lot * Number(lots) || 0, ratio, ratioOf };
};

/** The rule that a form describes. The form's rows must already have their symbols and ids. */
export const ruleOfForm = (
  screen: PremiumScreen,
  { rows, fields }: { rows: LegRow[]; fields: PremiumFields },
  currentPremium: number,
  contracts: ContractExpirations,
): PremiumRule =>
  marked({
    formData: rows.map((row) => storedLeg(screen, row, fields.lots, contracts)),
    entryPrice: Number(fields.entryPrice),
    stopLoss: readNumber(fields.stopLoss) ?? null,
    average: readNumber(fields.average) ?? null,
    multiplier: readNumber(fields.multiplier) ?? null,
    currentPremium,
    target: readNumber(fields.target) ?? null,
    bookProfit: fields.bookProfit,
    ...(screen.sizedBy === 'ratio' && { ratioA: fields.ratioA, ratioB: fields.ratioB, qty: fields.lots }),
    ...(screen.sizedBy === 'distance' && { lotSize: lotOfRow(contracts, rows[0]!) }),
  });

const rowOfLeg = (leg: PremiumRuleLeg, rule: PremiumRule, contracts: ContractExpirations): LegRow => {
  const { underlying, expiry, type = 'CE' } = readSymbol(leg.tradingSymbol);
  const interval = InstrumentIntervals[underlying] ?? 0;
  return {
    // Rules of earlier days do not store `ratioOf`, so the ratio itself tells it.
    ...(leg.ratio !== undefined && { ratioOf: leg.ratio === rule.ratioB ? 'ratioB' : 'ratioA' }),
    ...leg,
    id: '',
    isDisabled: false,
    instrumentName: underlying,
    instrumentExpiry: getInstrumentDetails(contracts, underlying, expiry).expiry,
    derivativeType: type,
    strike: leg.strikeType === OFFSET ? strikeOffsetLabel(leg.strike, type, interval) : String(leg.strike),
  };
};

/** The form that describes a stored rule, for a clone. */
export const formOfRule = (rule: PremiumRule, contracts: ContractExpirations) => ({
  rows: renumbered(rule.formData.map((leg) => rowOfLeg(leg, rule, contracts))),
  fields: {
    ...(Object.fromEntries(LEVELS.map((level) => [level, String(rule[level] || '')])) as Record<
      Level,
      string
    >),
    // The entry price is the only level for which 0 does not mean "none".
    entryPrice: String(rule.entryPrice),
    bookProfit: rule.bookProfit,
    lots: String(rule.qty ?? '1'),
    ratioA: rule.ratioA ?? '',
    ratioB: rule.ratioB ?? '',
  } satisfies PremiumFields,
});
