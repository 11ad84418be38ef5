import { ExpiringInstrumentOptions } from '../../model';
import {
  ROLLING_OPTIONS,
  type RollingRule,
  type RollingRuleRow,
  type StraddleRule,
  type StrangleRule,
} from '../../rules';
import { bandKeyOfRow, intervalOf, isBandRow, priceTypeOf, readStrikeKey } from '../../rules/page';

/** Which rows the rolling form shows. */

const { STRADDLE, STRANGLE, ALL, HALF_INTERVAL } = ROLLING_OPTIONS;

export const initialRollingRule: RollingRuleRow = {
  id: '1',
  selectedRollingOption: STRADDLE,
  istrumentName: '',
  rollingStraddleStrike: '',
  ceRollingStrangleStrike: '',
  peRollingStrangleStrike: '',
  upperBound: '0',
  lowerBound: '0',
  transType: 'Sell',
  isSynth: 'Spot',
  derivativeType: 'All',
  nextInterval: '50',
  shiftingPoints: '50',
  roundoff: 'ATM Strike',
};

export const ofUnderlying = (istrumentName: string) => {
  const interval = String(intervalOf(istrumentName));
  return { istrumentName, nextInterval: interval, shiftingPoints: interval };
};

export const freshRow = (underlying: string): RollingRuleRow => ({
  ...initialRollingRule,
  ...ofUnderlying(underlying),
});

/** A straddle or strangle belongs to the underlying of its strikes. */
export const underlyingOf = (row: RollingRuleRow, selected: string): string => {
  if (!isBandRow(row)) return row.istrumentName || selected;
  return readStrikeKey(bandKeyOfRow(row)).underlying || selected;
};

/** A new straddle or strangle takes the steps of the selected underlying, until it has a strike of another one. */
export const followSelected = (row: RollingRuleRow, selected: string): RollingRuleRow => {
  const isSettled = row.isDisabled || !isBandRow(row) || row.istrumentName === selected;
  return isSettled || underlyingOf(row, selected) !== selected ? row : { ...row, ...ofUnderlying(selected) };
};

const storedRow = (rule: RollingRule | StraddleRule | StrangleRule, underlying: string): RollingRuleRow => ({
  ...freshRow(underlying),
  upperBound: String(rule.upperBound),
  lowerBound: String(rule.lowerBound),
  nextInterval: String(rule.nextInterval || intervalOf(underlying)),
  shiftingPoints: String(rule.shiftingPoints || intervalOf(underlying)),
  isSynth: priceTypeOf(rule),
  transType: undefined,
  derivativeType: undefined,
  isDisabled: true,
});

interface StoredRules {
  rolling: readonly RollingRule[];
  straddles: readonly StraddleRule[];
  strangles: readonly StrangleRule[];
}

/** One row for each rule; the two of "S 1/2" share one. */
export const rowsOfRules = ({ rolling, straddles, strangles }: StoredRules): RollingRuleRow[] => {
  const isSecondHalf = (rule: RollingRule, place: number) =>
    rule.selectedRollingOption === HALF_INTERVAL &&
    rolling[place - 1]?.instrumentName === rule.instrumentName;
  return [
    ...rolling
      .filter((rule, place) => !isSecondHalf(rule, place))
      .map((rule) => {
        const { selectedRollingOption = ALL, transType, derivativeType, roundoff = 'ATM Strike' } = rule;
        return {
          ...storedRow(rule, rule.instrumentName),
          selectedRollingOption,
          transType,
          derivativeType,
          roundoff,
        };
      }),
    ...straddles.map((rule) => ({
      ...storedRow(rule, readStrikeKey(rule.strike).underlying),
      rollingStraddleStrike: rule.strike,
      derivativeType: 'CE' as const,
    })),
    ...strangles.map((rule) => ({
      ...storedRow(rule, readStrikeKey(rule.ceStrike).underlying),
      selectedRollingOption: STRANGLE,
      ceRollingStrangleStrike: rule.ceStrike,
      peRollingStrangleStrike: rule.peStrike,
    })),
  ];
};

const ruleKeyOf = (row: RollingRuleRow): string => {
  if (isBandRow(row)) return bandKeyOfRow(row);
  const scope = row.selectedRollingOption === ALL ? [row.derivativeType, row.transType] : [];
  return [row.istrumentName, ...scope].join(' ');
};

/**
 * The rows after the stored rules have changed from `before` to `stored`. A row follows its rule to a new band or a new
 * strike, and goes when its rule goes. Text that is being typed into the row of an unchanged rule stays.
 */
export const followRules = (
  rows: readonly RollingRuleRow[],
  before: readonly RollingRuleRow[],
  stored: readonly RollingRuleRow[],
): RollingRuleRow[] => {
  const shown = new Set(rows.filter(({ isDisabled }) => isDisabled).map(ruleKeyOf));
  const newcomers = stored.filter((rule) => !shown.has(ruleKeyOf(rule)));
  const successorOf = (row: RollingRuleRow) => {
    const place = newcomers.findIndex((rule) => rule.selectedRollingOption === row.selectedRollingOption);
    return place < 0 ? undefined : newcomers.splice(place, 1)[0];
  };
  const followed = rows.flatMap((row) => {
    if (!row.isDisabled) return row;
    const isItsRule = (rule: RollingRuleRow) => ruleKeyOf(rule) === ruleKeyOf(row);
    const rule = stored.find(isItsRule) ?? successorOf(row);
    if (!rule) return [];
    const isUnchanged = JSON.stringify(rule) === JSON.stringify(before.find(isItsRule));
    return isUnchanged ? row : { ...rule, derivativeType: row.derivativeType, transType: row.transType };
  });
  return [...followed, ...newcomers];
};

/** The option types that the rows of type "All" cover. */
export const coveredTypes = (rows: readonly RollingRuleRow[]) => {
  const has = (type: string) =>
    rows.some((row) => row.selectedRollingOption === ALL && row.derivativeType === type);
  return { CE: has('CE'), PE: has('PE'), both: has('All') || (has('CE') && has('PE')) };
};

const firstFreeUnderlying = (rows: readonly RollingRuleRow[]): string =>
  ExpiringInstrumentOptions.find((underlying) => {
    const own = rows.filter(({ istrumentName }) => istrumentName === underlying);
    return (
      !coveredTypes(own).both &&
      !own.some(({ selectedRollingOption }) => selectedRollingOption === HALF_INTERVAL)
    );
  }) ?? '';

/** The row that is appended when the last one has been stored: what the trader most likely sets next. */
export const rowAfter = (saved: RollingRuleRow, rows: readonly RollingRuleRow[]): RollingRuleRow => {
  const { selectedRollingOption, derivativeType, istrumentName } = saved;
  const next = freshRow(firstFreeUnderlying(rows));
  if (isBandRow(saved)) return next;
  const other = derivativeType === 'CE' ? 'PE' : 'CE';
  const isOtherFree = !coveredTypes(rows.filter((row) => row.istrumentName === istrumentName))[other];
  return selectedRollingOption === ALL && derivativeType !== 'All' && isOtherFree
    ? { ...freshRow(istrumentName), selectedRollingOption, derivativeType: other }
    : { ...next, selectedRollingOption };
};
