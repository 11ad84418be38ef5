import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { atmValuesKey, readQuote } from '../../../marketdata';
import type { InstrumentId } from '../../../model';
import { inPaise, primaryBrokerKey } from '../../../model';
import { mergeStraddleRule, mergeStrangleRule } from '../../mergeRules';
import {
  ROLLING_OPTIONS,
  type RollingRule,
  type RollingRuleRow,
  type StraddleRule,
  type StrangleRule,
} from '../../records';
import { intervalOf, selectionOf, storyOf } from '../heldPositions';
import { tellPriceMissing } from '../optionPrices';
import { areLegsOpen, type BandRule, bandKeyOf } from './bandRules';
import { changeBandRules, changeRollingRules, hasSameScope, readRollingRules } from './ruleLists';
import type { RollingMarket } from './validateForm';

/** Turns the rows of the rolling form into the rules that they stand for. */

const { STRADDLE, STRANGLE, ALL, HALF_INTERVAL } = ROLLING_OPTIONS;

/** The underlying to whose lists a row belongs. */
interface RollingPlace {
  cache: QueryClient;
  underlying: string;
  indexId: InstrumentId;
}

export const rollingMarketOf = ({ cache, underlying, indexId }: RollingPlace): RollingMarket => ({
  underlying,
  spot: readQuote(cache, indexId),
  syntheticFuture: cache.getQueryData(atmValuesKey)?.[underlying]?.syntheticFuturesPrice,
  rollingRules: readRollingRules(cache, indexId),
});

const tell = (text: string) => enqueueSnackbar(text, { variant: 'success' });

const bandOf = (row: RollingRuleRow, interval: number) => ({
  upperBound: Number(row.upperBound),
  lowerBound: Number(row.lowerBound),
  isSynth: row.isSynth === 'Synthetic',
  nextInterval: Number(row.nextInterval) || interval,
  shiftingPoints: Number(row.shiftingPoints) || interval,
});

const scopeOf = ({ transType = 'Sell', derivativeType = 'All', roundoff }: RollingRuleRow) => ({
  transType,
  derivativeType,
  roundoff,
});

/** The two rules of "S 1/2": each side has half an interval of room towards its own strike. */
export const halfIntervalRules = (row: RollingRuleRow, underlying: string, price: number): RollingRule[] => {
  const interval = intervalOf(underlying);
  const centre = row.roundoff === 'Current Price' ? price : Math.round(price / interval) * interval;
  const ruleOf = (derivativeType: 'CE' | 'PE', above: number, below: number): RollingRule => ({
    ...scopeOf(row),
    derivativeType,
    upperBound: centre + above,
    lowerBound: centre - below,
    isSynth: row.isSynth === 'Synthetic',
    instrumentName: underlying,
    nextInterval: interval,
    shiftingPoints: interval,
    selectedRollingOption: HALF_INTERVAL,
    triggerCount: 0,
  });
  return [ruleOf('CE', interval / 2, interval), ruleOf('PE', interval, interval / 2)];
};

const addHalfIntervalRules = (row: RollingRuleRow, place: RollingPlace): boolean => {
  const { spot, syntheticFuture, underlying } = rollingMarketOf(place);
  const price = row.isSynth === 'Spot' ? spot : syntheticFuture || spot;
  if (!price) {
    tellPriceMissing(row.isSynth === 'Spot' ? 'SPOT' : 'SYNT_FUT');
    return false;
  }
  changeRollingRules(place.cache, place.indexId, () => halfIntervalRules(row, underlying, inPaise(price)));
  tell(`S 1/2 rolling rule added successfully to ${underlying}`);
  return true;
};

const addRuleForAll = (row: RollingRuleRow, { cache, underlying, indexId }: RollingPlace): void => {
  const rule: RollingRule = {
    ...bandOf(row, 0),
    ...scopeOf(row),
    instrumentName: underlying,
    selectedRollingOption: ALL,
  };
  changeRollingRules(cache, indexId, (rules) => {
    const place = rules.findIndex((each) => hasSameScope(each, rule));
    return place < 0 ? [...rules, rule] : rules.with(place, rule);
  });
  tell(`Rolling rule for ${rule.derivativeType} added successfully to ${underlying}`);
};

const bandKindOf = (row: RollingRuleRow) =>
  row.selectedRollingOption === STRADDLE ? 'Straddle' : 'Strangle';

const addBandRule = (row: RollingRuleRow, { cache, underlying, indexId }: RollingPlace): void => {
  const kind = bandKindOf(row);
  const values = { ...bandOf(row, intervalOf(underlying)), isApplied: false };
  const positions = storyOf(cache, cache.getQueryData(primaryBrokerKey)?.id ?? 0) ?? [];
  /** The trader may save a rule anew for what he has sold at its strikes in the next contract. */
  const isOfSelected = (rule: BandRule) =>
    bandKeyOf(rule) === bandKeyOfRow(row) && areLegsOpen(rule, positions, selectionOf(cache));
  changeBandRules(cache, kind, indexId, (rules) => {
    const saved: BandRule[] =
      kind === 'Straddle'
        ? mergeStraddleRule(row, rules as StraddleRule[], values)
        : mergeStrangleRule(row, rules as StrangleRule[], values);
    return saved.map((rule) => (isOfSelected(rule) ? { ...rule, contract: undefined } : rule));
  });
  tell(`${kind} rule added successfully to ${underlying}`);
};

export const isBandRow = ({ selectedRollingOption }: RollingRuleRow): boolean =>
  selectedRollingOption === STRADDLE || selectedRollingOption === STRANGLE;

/** Stores the rule of a valid row; answers whether it could. */
export const addRollingRule = (row: RollingRuleRow, place: RollingPlace): boolean => {
  if (row.selectedRollingOption === HALF_INTERVAL) return addHalfIntervalRules(row, place);
  if (isBandRow(row)) addBandRule(row, place);
  else addRuleForAll(row, place);
  return true;
};

/** The key of the rule that a straddle or strangle row stands for. */
export const bandKeyOfRow = (row: RollingRuleRow): string =>
  row.selectedRollingOption === STRADDLE
    ? row.rollingStraddleStrike
    : `${row.ceRollingStrangleStrike}-${row.peRollingStrangleStrike}`;

export const deleteRule = (row: RollingRuleRow, { cache, indexId }: RollingPlace): void => {
  if (isBandRow(row)) {
    const kind = bandKindOf(row);
    changeBandRules(cache, kind, indexId, (rules) =>
      rules.filter((rule) => bandKeyOf(rule) !== bandKeyOfRow(row)),
    );
    tell(`${kind} rule deleted successfully`);
    return;
  }
  changeRollingRules(cache, indexId, (rules) =>
    row.selectedRollingOption === HALF_INTERVAL ? [] : rules.filter((rule) => !hasSameScope(rule, row)),
  );
  tell('Rolling rule deleted successfully');
};
