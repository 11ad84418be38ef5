import { type PremiumRule, readNumber } from '../../rules';
import { unlessAboveZero, unlessNumber, unlessZeroOrMore } from '../fields/numberChecks';
import type { LegRow, PremiumFields } from './premiumDrafts';
import { LEVELS, type Level, type PremiumScreen } from './premiumScreens';

/** Whether a check fails, and the message then. Comparisons with a field that is no number are false, and pass. */
type Check = readonly [fails: boolean, message: string];

const NO_PREMIUM = 'Net Premium is required.';
const NO_ENTRY = 'entryPrice is required.';
const ENTRY_PASSED = 'entryPrice should be greater than netPremium.';
const NO_RATIO = 'ratio is required.';

/** Refuses a stop loss of 0, because the engine takes it for none. */
const zeroStopOf = (typed: string | undefined): Check => [
  readNumber(typed) === 0,
  'A stop loss of 0 never acts. Leave it empty, or enter another value.',
];

const firstFailure = (checks: Check[]) => checks.find(([fails]) => fails)?.[1];

/** A churning rule divides by its step and is sized by its lots. */
const levelError = (screen: PremiumScreen, label: string, level: Level, value: string | number | null) => {
  if (level !== 'average' && level !== 'multiplier') return unlessNumber(label, value);
  return (screen.sizedBy === 'distance' ? unlessAboveZero : unlessZeroOrMore)(label, value);
};

/** Refuses a step without a size. The rule would never average, and the size is locked once it has entered. */
const sizeError = (label: string, step: number | null | undefined, size: number | null | undefined) =>
  step && !size ? `${label} is required.` : undefined;

const hasNoRatio = ({ ratio }: LegRow) => !readNumber(ratio);

export const addRowError = ({ sizedBy }: PremiumScreen, row: LegRow): string | undefined =>
  firstFailure([
    [sizedBy === 'quantity' && !Number(row.qty), 'Quantity is required.'],
    [sizedBy === 'ratio' && hasNoRatio(row), NO_RATIO],
  ]);

const ratioError = (rows: LegRow[], { lots, ratioA, ratioB }: PremiumFields) =>
  unlessZeroOrMore('Qty (lots)', lots) ??
  unlessZeroOrMore('Ratio', ratioA) ??
  unlessZeroOrMore('Ratio', ratioB) ??
  (rows.some(hasNoRatio) ? NO_RATIO : undefined);

export const addRuleError = (
  screen: PremiumScreen,
  { rows, fields }: { rows: LegRow[]; fields: PremiumFields },
  premium: number,
): string | undefined => {
  const [entry, stopLoss, target, average, lots] = LEVELS.map((level) => readNumber(fields[level]));
  const needsAll = screen.sizedBy === 'distance';
  return (
    firstFailure([
      [premium === 0, NO_PREMIUM],
      [entry === undefined, NO_ENTRY],
      [premium > (entry ?? premium), ENTRY_PASSED],
      [needsAll && stopLoss === undefined, 'sl is required.'],
      [needsAll && average === undefined, 'average is required.'],
      [needsAll && lots === undefined, 'Avg lots is required.'],
      [premium > (stopLoss ?? premium), 'sl should be greater than netPremium.'],
      zeroStopOf(fields.stopLoss),
      [(target ?? premium) > premium, 'target should be less than netPremium.'],
    ]) ??
    LEVELS.map((level) => levelError(screen, screen.formLabels[level], level, fields[level])).find(Boolean) ??
    sizeError(screen.formLabels.multiplier, average, lots) ??
    (screen.sizedBy === 'ratio' ? ratioError(rows, fields) : undefined)
  );
};

export const isLocked = (screen: PremiumScreen, { isEntryDone }: PremiumRule, level: Level): boolean =>
  Boolean(isEntryDone) && screen.lockedAfterEntry.includes(level);

export type TypedLevels = Partial<Record<Level, string>>;

/** The stored rule with the levels typed into its row, except those that are locked. An emptied field gives 0. */
export const withTypedLevels = (screen: PremiumScreen, rule: PremiumRule, typed: TypedLevels = {}) => {
  const edited = LEVELS.filter((level) => level in typed && !isLocked(screen, rule, level));
  return {
    ...rule,
    ...Object.fromEntries(edited.map((level) => [level, readNumber(typed[level]) ?? 0])),
  } as PremiumRule;
};

/** Checks a stored rule with what was typed into its row. */
export const validateActiveRule = (
  screen: PremiumScreen,
  rule: PremiumRule,
  typed: TypedLevels = {},
): string | undefined => {
  const { currentPremium: premium, entryPrice: entry } = rule;
  const stopLoss = rule.stopLoss || Number.NaN;
  const target = rule.target || Number.NaN;
  return (
    firstFailure([
      [!premium, NO_PREMIUM],
      [!entry && !rule.isEntryDone, NO_ENTRY],
      [premium > entry && !rule.isEntryDone, ENTRY_PASSED],
      [premium > stopLoss || entry > stopLoss, 'sl should be greater than netPremium and entryPrice.'],
      zeroStopOf(isLocked(screen, rule, 'stopLoss') ? undefined : typed.stopLoss),
      [target > premium || target > entry, 'target should be less than netPremium and entryPrice.'],
    ]) ??
    LEVELS.filter((level) => !isLocked(screen, rule, level))
      .map((level) => levelError(screen, screen.listLabels[level], level, rule[level]))
      .find(Boolean) ??
    (rule.isEntryDone ? undefined : sizeError(screen.listLabels.multiplier, rule.average, rule.multiplier))
  );
};
