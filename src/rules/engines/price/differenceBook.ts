import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { readQuote } from '../../../marketdata';
import type { OptionType, PositionsStoryRow, PriceRuleRow } from '../../../model';
import { initialPriceRule } from '../../../model/page';
import { putLine, replaceLines } from '../../descriptions';
import { numberedRows } from '../../numberedRows';
import { PRICE_OPTIONS, type PriceDiffRule, type StrikeKey } from '../../records';
import { intervalOf, isShort, readStrikeKey, selectionOf, strikeKeyOf } from '../heldPositions';
import { tellPriceMissing } from '../optionPrices';
import {
  changeDiffRules,
  differenceOf,
  isDiffLineOf,
  isSamePair,
  pairKeyOf,
  priceDiffLine,
  readDiffRules,
  type Strikes,
} from './priceRecords';

/** What the bookkeeping of the price rules works on. */
export interface PriceBook {
  cache: QueryClient;
  /** The positions of the primary account. */
  positions: readonly PositionsStoryRow[];
  /** Changes the rows of the form. */
  setRows: (change: (rows: PriceRuleRow[]) => PriceRuleRow[]) => void;
}

export const isDifferenceRow = (row: PriceRuleRow): boolean =>
  row.selectedRollingOption === PRICE_OPTIONS.DIFFERENCE;

/** The strikes under which the row's rule is stored, even if others have been chosen in the row since. */
export const storedStrikesOf = (row: PriceRuleRow): Strikes => ({
  ceStrike: row.oldCeStrike === '0' ? row.ceStrike : row.oldCeStrike,
  peStrike: row.oldPeStrike === '0' ? row.peStrike : row.oldPeStrike,
});

const presentDifference = (
  cache: QueryClient,
  { type, ceInstrumentId, peInstrumentId }: Pick<PriceDiffRule, 'type' | 'ceInstrumentId' | 'peInstrumentId'>,
) => differenceOf(type, readQuote(cache, ceInstrumentId), readQuote(cache, peInstrumentId));

/** Stores the rule of a row. Answers whether it could; a notice says why not. */
export const addPriceDiffRule = (row: PriceRuleRow, cache: QueryClient): boolean => {
  const { ceStrike, peStrike, ceInstrumentId, peInstrumentId } = row;
  const legs = {
    type: row.diffType as PriceDiffRule['type'],
    ceStrike,
    peStrike,
    ceInstrumentId,
    peInstrumentId,
  };
  const currentDiff = presentDifference(cache, legs);
  const target = Number(row.difference);
  if (currentDiff === undefined) {
    tellPriceMissing('option');
    return false;
  }
  if (target < currentDiff) {
    enqueueSnackbar('Target should be greater then current difference', { variant: 'error' });
    return false;
  }
  const instrumentName = row.instrumentName || selectionOf(cache).underlying;
  const rule = { ...legs, target, isApplicable: true, currentDiff, instrumentName };
  const stored = storedStrikesOf(row);
  changeDiffRules(cache, (rules) => {
    const place = rules.findIndex((each) => isSamePair(each, stored));
    return place < 0 ? [...rules, rule] : rules.with(place, rule);
  });
  putLine(cache, isDiffLineOf(stored), priceDiffLine(rule));
  return true;
};

export const deletePriceDiffRule = (strikes: Strikes, cache: QueryClient): void => {
  changeDiffRules(cache, (rules) => rules.filter((rule) => !isSamePair(rule, strikes)));
  replaceLines(cache, isDiffLineOf(strikes));
};

const isRowOf = (rule: Strikes) => (row: PriceRuleRow) =>
  isDifferenceRow(row) && isSamePair(storedStrikesOf(row), rule);

const dropWithRow = (rule: PriceDiffRule, { cache, setRows }: PriceBook): void => {
  deletePriceDiffRule(rule, cache);
  setRows((rows) =>
    numberedRows(
      rows.filter((row) => !isRowOf(rule)(row)),
      initialPriceRule,
    ),
  );
};

/** The short at a strike, in the contract of a leg that has stayed: the same strike may be sold in another, too. */
const shortAt = ({ positions }: PriceBook, rule: PriceDiffRule, key: StrikeKey, type: OptionType) => {
  const legs = [rule.ceInstrumentId, rule.peInstrumentId];
  const expiry = positions.find(({ instrumentId }) => legs.includes(instrumentId))?.expiry;
  return positions.find(
    (row) =>
      isShort(row) &&
      row.expiry === expiry &&
      row.derivativeType === type &&
      strikeKeyOf(row.strikePrice, row.instrument) === key,
  );
};

/** Drops the armed rules of which a leg is no longer sold. */
export const cleanupPriceDiffRules = (book: PriceBook): void => {
  for (const rule of readDiffRules(book.cache)) {
    const isHeld = shortAt(book, rule, rule.ceStrike, 'CE') && shortAt(book, rule, rule.peStrike, 'PE');
    if (!rule.isApplied && !isHeld) dropWithRow(rule, book);
  }
};

const shifted = (key: StrikeKey, steps: number): StrikeKey => {
  const { strike, underlying } = readStrikeKey(key);
  return strikeKeyOf(Number(strike) + steps * intervalOf(underlying), underlying);
};

/** The rule after its leg has moved, armed again; nothing until both legs are sold and have a price. */
const movedDiffRule = (rule: PriceDiffRule, book: PriceBook): PriceDiffRule | undefined => {
  const priceOf = (id: PriceDiffRule['ceInstrumentId']) => readQuote(book.cache, id) ?? 0;
  const isCallCheaper = priceOf(rule.ceInstrumentId) < priceOf(rule.peInstrumentId);
  const ceStrike = shifted(rule.ceStrike, isCallCheaper ? -1 : 0);
  const peStrike = shifted(rule.peStrike, isCallCheaper ? 0 : 1);
  const [call, put] = [shortAt(book, rule, ceStrike, 'CE'), shortAt(book, rule, peStrike, 'PE')];
  if (!call || !put) return undefined;
  const { target, type } = rule;
  const legs = {
    type,
    ceStrike,
    peStrike,
    ceInstrumentId: call.instrumentId,
    peInstrumentId: put.instrumentId,
  };
  const currentDiff = presentDifference(book.cache, legs);
  if (currentDiff === undefined) return undefined;
  return { ...legs, target, isApplicable: true, currentDiff, isApplied: false };
};

/** Why a rule that has moved ends, if it does. Of two with the same legs only one would ever act. */
const endOf = ({ target, currentDiff, ...strikes }: PriceDiffRule, cache: QueryClient) => {
  if (target < currentDiff) return 'target is already less then current difference';
  const isTaken = readDiffRules(cache).some((each) => isSamePair(each, strikes));
  return isTaken ? `another rule is present for ${pairKeyOf(strikes)}` : undefined;
};

/** Lets the rules that have fired follow their legs to the new strike. */
export const rollPriceDiffRules = (book: PriceBook): void => {
  const { cache, setRows } = book;
  for (const rule of readDiffRules(cache)) {
    const moved = rule.isApplied && movedDiffRule(rule, book);
    if (!moved) continue;
    const end = endOf(moved, cache);
    if (end) {
      enqueueSnackbar(`Rule is removed because ${end}`, { variant: 'error' });
      dropWithRow(rule, book);
      continue;
    }
    changeDiffRules(cache, (rules) => rules.map((each) => (isSamePair(each, rule) ? moved : each)));
    putLine(cache, isDiffLineOf(moved), priceDiffLine(moved));
    const { ceStrike, peStrike, ceInstrumentId, peInstrumentId, currentDiff: currentDifference } = moved;
    const legs = { ceStrike, peStrike, ceInstrumentId, peInstrumentId, oldCeStrike: '0', oldPeStrike: '0' };
    setRows((rows) => rows.map((row) => (isRowOf(rule)(row) ? { ...row, ...legs, currentDifference } : row)));
  }
};
