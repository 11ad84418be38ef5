import { enqueueSnackbar } from 'notistack';
import { readPresentQuote } from '../../marketdata';
import { type InstrumentId, now } from '../../model';
import { replaceLines } from '../descriptions';
import { heldBackBy } from '../engines/heldBackBy';
import { isShort, rollLegs, storyOf, strikeAway } from '../engines/heldPositions';
import {
  changeDiffRules,
  differenceOf,
  isDiffLineOf,
  pairKeyOf,
  readDiffRules,
} from '../engines/price/priceRecords';
import { isPausing, mustWait, placeForRule } from '../engines/ruleOrders';
import { tellTraded } from '../engines/tellTraded';
import type { PriceDiffRule } from '../records';
import type { TickPage } from './tickPage';

/** An applied rule ends after this time if its new leg has not shown up among the positions. */
const APPLIED_FOR = 15_000;

/** The cheaper leg, once the prices lie too far apart. */
const legToMove = (rule: PriceDiffRule, call = 0, put = 0): InstrumentId | undefined => {
  const difference = differenceOf(rule.type, call, put) ?? 0;
  if (rule.isApplied || !rule.isApplicable || !(difference > rule.target)) return undefined;
  return call < put ? rule.ceInstrumentId : rule.peInstrumentId;
};

/** Tests the first rule that has the option as a leg. */
export const handlePriceDiff = (id: InstrumentId, page: TickPage): void => {
  const { cache, primary } = page;
  const rule = readDiffRules(cache).find((each) => each.ceInstrumentId === id || each.peInstrumentId === id);
  if (!rule) return;
  const name = `Difference ${pairKeyOf(rule)}`;
  if (rule.isApplied && now() - (rule.appliedTime ?? 0) > APPLIED_FOR) {
    changeDiffRules(cache, (rules) => rules.filter((each) => each !== rule));
    enqueueSnackbar(`${name}: its new leg has not come, and the rule has ended.`, {
      variant: 'error',
    });
    return;
  }
  const cheaper = legToMove(
    rule,
    readPresentQuote(cache, rule.ceInstrumentId),
    readPresentQuote(cache, rule.peInstrumentId),
  );
  if (!cheaper || isPausing(cache, name)) return;
  const row = storyOf(cache, primary.id)?.find((each) => each.instrumentId === cheaper && isShort(each));
  // A rule whose leg is no longer held is about to end.
  if (!row || mustWait(page, name, [row])) return;
  const orders = rollLegs(row, strikeAway(row, -1));
  if (heldBackBy(page, name, orders)) return;

  const applied = { ...rule, isApplied: true, appliedTime: now() };
  changeDiffRules(cache, (rules) => rules.map((each) => (each === rule ? applied : each)));
  replaceLines(cache, isDiffLineOf(rule));
  const { strikePrice: strike, derivativeType } = row;
  const logContext = { strike, derivativeType, message: 'Price Diff Rule Triggered', executedAt: now() };
  void tellTraded('Price difference', orders, placeForRule(page, name, { orders, logContext, isRoll: true }));
};
