import type { QueryClient } from '@tanstack/react-query';
import { readQuote } from '../../../marketdata';
import type { PositionsStoryRow, PriceRuleRow, PriceRuleValues } from '../../../model';
import { inPaise } from '../../../model';
import { isOfKind, putLine, readDescriptions, replaceLines } from '../../descriptions';
import {
  priceActionRuleKey,
  priceCheckRuleKey,
  rangeCheckKey,
  rangeCheckRuleKey,
  rulesOfKindKey,
} from '../../keys';
import { PRICE_OPTIONS, type RuleDescription } from '../../records';
import { isSelected, isShort, selectedShorts, selectionOf } from '../heldPositions';
import {
  addPriceDiffRule,
  cleanupPriceDiffRules,
  deletePriceDiffRule,
  isDifferenceRow,
  type PriceBook,
  storedStrikesOf,
} from './differenceBook';
import {
  priceActionLine,
  priceActions,
  priceCheckLine,
  priceChecks,
  rangeCheckLine,
  removeRule,
} from './priceRecords';

/** Turns the rows of the price form into rules of single positions, and keeps these in line with the positions. */

const { CHECK, ACTION } = PRICE_OPTIONS;

const kindOf = ({ selectedRollingOption: option }: PriceRuleValues) =>
  option === CHECK ? 'PriceCheck' : option === ACTION ? 'PriceAction' : 'RangeCheck';

/**
 * The price round which the band of a short's price action lies. If the strike was bought back today, its average price
 * also contains the sales of earlier positions. With bands round such prices, two strikes would hand a short back and
 * forth in a market that stands still.
 */
export const centreOf = (short: PositionsStoryRow, cache: QueryClient, isRerun: boolean): number => {
  if (short.closedBuyQuantity === 0) return short.openTradePrice;
  const armed = priceActions.read(cache, short.instrumentId);
  if (armed) return (armed.upperBound + armed.lowerBound) / 2;
  return (isRerun && readQuote(cache, short.instrumentId)) || short.openTradePrice;
};

/** Gives a short its check or its action, and answers the rule's line. A rule that has fired is left to finish. */
const protect = (
  values: PriceRuleValues,
  short: PositionsStoryRow,
  centre: number,
  cache: QueryClient,
): RuleDescription[] => {
  const { instrumentId, strikePrice: strike, instrument, derivativeType } = short;
  const value = derivativeType === 'CE' ? values.upperBound : values.lowerBound;
  const option = { strike, instrument, derivativeType };
  if (kindOf(values) === 'PriceCheck') {
    if (priceChecks.read(cache, instrumentId)?.isApplied) return [];
    const rule = { ...option, target: value };
    cache.setQueryData(priceCheckRuleKey(instrumentId), rule);
    return [priceCheckLine(short, rule)];
  }
  if (priceActions.read(cache, instrumentId)?.isApplied) return [];
  const [upperBound, lowerBound] = [centre + Number(value), centre - Number(value)];
  const rule = { ...option, range: value, upperBound: inPaise(upperBound), lowerBound: inPaise(lowerBound) };
  cache.setQueryData(priceActionRuleKey(instrumentId), rule);
  return [priceActionLine(short, rule)];
};

const addRangeCheckRule = (values: PriceRuleValues, { cache, positions }: PriceBook, isRerun: boolean) => {
  const { from, to } = values;
  const selected = positions.filter((row) => isSelected(row, selectionOf(cache)));
  for (const row of selected) {
    const key = rangeCheckRuleKey(row.instrumentId);
    // A roll that is partly filled must not be sent again.
    const isApplied = isRerun && cache.getQueryData(key)?.isApplied === true;
    if (isShort(row)) cache.setQueryData(key, { from, to, isApplied });
    else removeRule(cache, key);
  }
  const isItsLine = (line: RuleDescription) => isOfKind(line, 'RangeCheck');
  if (!from || !to || !selected.some(isShort)) return removeRule(cache, rangeCheckKey);
  cache.setQueryData(rangeCheckKey, { from, to });
  putLine(cache, isItsLine, rangeCheckLine({ from, to }));
};

/** Drops the rules whose positions have gone. */
export const cleanupPriceRules = (book: PriceBook): void => {
  const { cache, positions } = book;
  cleanupPriceDiffRules(book);
  const flat = new Set<unknown>(
    positions.filter((row) => row.netQuantity === 0).map((row) => row.instrumentId),
  );
  const isOver = (line: RuleDescription) =>
    isOfKind(line, 'PriceCheck', 'PriceAction') && flat.has(line.queryKey[2]);
  for (const { queryKey } of readDescriptions(cache).filter(isOver)) removeRule(cache, queryKey);
};

/** Writes the check, action or range check of every short of the selected contract. */
export const protectShorts = (values: PriceRuleValues, book: PriceBook, { isRerun = false } = {}): void => {
  const { cache, positions } = book;
  const kind = kindOf(values);
  if (kind === 'RangeCheck') {
    addRangeCheckRule(values, book, isRerun);
  } else {
    const shorts = selectedShorts(positions, selectionOf(cache)).map(
      (short) => [short, centreOf(short, cache, isRerun)] as const,
    );
    const isOfItsKind = (line: RuleDescription) => isOfKind(line, kind);
    for (const { queryKey } of readDescriptions(cache).filter(isOfItsKind)) removeRule(cache, queryKey);
    const lines = shorts.flatMap(([short, centre]) => protect(values, short, centre, cache));
    replaceLines(cache, isOfItsKind, lines);
  }
  cleanupPriceRules(book);
};

/** Stores the rules of a valid row. Answers the row as it is from then on; nothing when they could not be stored. */
export const addPriceRule = (row: PriceRuleRow, book: PriceBook): PriceRuleRow | undefined => {
  const saved = { ...row, isDisabled: true, oldCeStrike: '0', oldPeStrike: '0' };
  if (isDifferenceRow(row)) return addPriceDiffRule(row, book.cache) ? saved : undefined;
  protectShorts(row, book);
  const { selectedRollingOption, upperBound, lowerBound, from, to } = row;
  const { underlying, expiry } = selectionOf(book.cache);
  return {
    ...saved,
    submitted: { selectedRollingOption, upperBound, lowerBound, from, to, underlying, expiry },
  };
};

export const deletePriceRule = (row: PriceRuleRow, cache: QueryClient): void => {
  if (isDifferenceRow(row)) {
    deletePriceDiffRule(storedStrikesOf(row), cache);
    return;
  }
  cache.removeQueries({ queryKey: rulesOfKindKey(kindOf(row)) });
  replaceLines(cache, (line) => isOfKind(line, kindOf(row)));
};
