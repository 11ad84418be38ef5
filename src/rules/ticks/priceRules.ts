import { enqueueSnackbar } from 'notistack';
import { orderBookOf } from '../../execution/underway';
import {
  BrokersAlias,
  now,
  type PositionsStoryRow,
  type PriceRuleCode,
  pause,
  readSymbol,
  setting,
} from '../../model';
import { replaceLines } from '../descriptions';
import { heldBackBy } from '../engines/heldBackBy';
import { closingLeg, openingLeg, rollLegs, storyOf } from '../engines/heldPositions';
import { mayRulesAct } from '../engines/mayRulesAct';
import { isLineOf, priceActions, priceChecks, removeRule } from '../engines/price/priceRecords';
import { isBeingClosed, TRY_AGAIN_MS } from '../engines/ruleOrders';
import { tellTraded } from '../engines/tellTraded';
import { priceActionRuleKey, priceCheckRuleKey } from '../keys';
import type { PriceActionRule, PriceCheckRule } from '../records';
import { placeAlone } from './placeAlone';
import { reentryStrike } from './priceCheckStrike';
import { rearmPriceRule } from './rearmPriceRule';
import type { TickPage } from './tickPage';

/**
 * Price check and price action take two steps: an exit, then a sell order at the new strike. The exit carries the new
 * strike in its tag, and each account's order stream sells there when the exit fills. On paper there is no stream, so
 * `sellAgain` places that order. Where the trader's strike limit forbids the new strike, the exit does not go out
 * either.
 */

const isPriceChecked = (rule: PriceCheckRule, price: number, brokerKind: BrokersAlias): boolean =>
  brokerKind === BrokersAlias.XTS ? price > Number(rule.target) : price >= Number(rule.target);

/** The strike that a price action moves to; nothing while the price is inside its band. */
const priceActionStrike = (rule: PriceActionRule, row: PositionsStoryRow, price: number) => {
  if (!(price > rule.upperBound || price < rule.lowerBound)) return undefined;
  const symbol = price > rule.upperBound ? row.moveAwayTradingSymbol : row.closeAwayTradingSymbol;
  return readSymbol(symbol).strike;
};

const sellAgain = (
  { targetStrike, netQuantity = 0 }: PriceCheckRule | PriceActionRule,
  row: PositionsStoryRow,
  page: TickPage,
  logContext: { strikePrice: unknown; message: string },
): void => {
  // `targetStrike` is missing if the search for it was still running when something else closed the position.
  if (targetStrike === undefined || !setting(page.settings, 'isPaperMode')) return;
  if (targetStrike === 0) {
    enqueueSnackbar(`No strike was found to sell in place of ${row.tradingSymbol}`, { variant: 'error' });
    return;
  }
  const { tradingSymbol } = openingLeg(row, targetStrike);
  const order = { tradingSymbol, orderQuantity: Math.abs(netQuantity), isForeseen: true };
  const context = { ...logContext, executedAt: now(), qty: netQuantity };
  void page.sell({ ...order, isHedge: false, logContext: context });
};

/** The record of a rule that exits its whole position now. */
const firedRule = <Rule extends PriceCheckRule | PriceActionRule>(
  rule: Rule,
  { netQuantity, closedBuyQuantity }: PositionsStoryRow,
  targetStrike?: number,
): Rule => {
  const boughtOnceExited = closedBuyQuantity + Math.abs(netQuantity);
  return { ...rule, isApplied: true, netQuantity, targetStrike, boughtOnceExited };
};

/** Whether the rule's exit has filled. The option is never flat if another rule has sold it anew before that. */
const hasExited = (rule: PriceCheckRule | PriceActionRule, row: PositionsStoryRow): boolean =>
  rule.isApplied === true &&
  (row.netQuantity === 0 || row.closedBuyQuantity >= (rule.boughtOnceExited ?? Number.POSITIVE_INFINITY));

/** Ends the applied rules of a position whose exit has filled. */
export const finishPriceRules = (row: PositionsStoryRow, page: TickPage): void => {
  const { cache } = page;
  const check = priceChecks.read(cache, row.instrumentId);
  if (check && hasExited(check, row)) {
    removeRule(cache, priceCheckRuleKey(row.instrumentId));
    const message = 'User Action Price Check Rule Sell Side Triggered';
    sellAgain(check, row, page, { strikePrice: row.strikePrice, message });
  }
  const action = priceActions.read(cache, row.instrumentId);
  if (action && hasExited(action, row)) {
    removeRule(cache, priceActionRuleKey(row.instrumentId));
    const message = 'User Action Price Action Rule Sell Triggered';
    sellAgain(action, row, page, { strikePrice: action.targetStrike, message });
  }
};

const checkOf = ({ tradingSymbol }: PositionsStoryRow): string => `Price check of ${tradingSymbol}`;
const actionOf = ({ tradingSymbol }: PositionsStoryRow): string => `Price action of ${tradingSymbol}`;

/** How long a rule that is held back waits before it looks for a strike again: that may ask the broker for prices. */
const SEARCH_AGAIN_MS = 3000;

/** Arms a rule again a while after its exit was refused. The rule then acts if its price is still passed. */
const rearmIfRefused = async (
  { cache }: TickPage,
  code: PriceRuleCode,
  { instrumentId }: PositionsStoryRow,
  exit: Promise<unknown>,
): Promise<void> => {
  const rules = code === 'PC' ? priceChecks : priceActions;
  const fired = rules.read(cache, instrumentId);
  if ((await exit) !== 'refused') return;
  await pause(TRY_AGAIN_MS);
  // Another rule may have replaced this one, and have fired by now.
  if (rules.read(cache, instrumentId) === fired) rearmPriceRule(cache, code, instrumentId);
};

/** The orders of a move to the strike; the exit alone without one, or if the broker's stream sells nothing after it. */
const ordersAt = ({ cache, primary }: TickPage, row: PositionsStoryRow, strike: number) =>
  strike && orderBookOf(cache, primary.id)?.sellsAgain() !== false
    ? rollLegs(row, strike)
    : [closingLeg(row)];

const runPriceCheck = async (armed: PriceCheckRule, before: PositionsStoryRow, page: TickPage) => {
  const { cache, primary } = page;
  const key = priceCheckRuleKey(before.instrumentId);
  // The rule counts as applied before the search begins, so that no other tick begins a second search.
  cache.setQueryData(key, firedRule(armed, before));
  const applied = cache.getQueryData(key);
  const targetStrike = await reentryStrike(before, Number(armed.target), page);

  if (cache.getQueryData(key) !== applied) return;
  const row = storyOf(cache, primary.id)?.find(({ instrumentId }) => instrumentId === before.instrumentId);
  if (!row || row.netQuantity * before.netQuantity <= 0) return removeRule(cache, key);
  const orders = ordersAt(page, row, targetStrike);
  const obstacle = isBeingClosed(page, row) ? 'an exit' : heldBackBy(page, checkOf(row), orders);
  if (obstacle) {
    if (obstacle !== 'an exit') await pause(SEARCH_AGAIN_MS);
    if (cache.getQueryData(key) === applied) cache.setQueryData(key, armed);
    return;
  }
  cache.setQueryData(key, firedRule(armed, row, targetStrike));
  replaceLines(cache, isLineOf(key));
  const logContext = {
    strikePrice: row.strikePrice,
    message: 'User Action Price Check Rule Triggered',
    executedAt: now(),
    strategy: 'PC',
    targetStrike: primary.brokerName === BrokersAlias.XTS ? String(targetStrike) : targetStrike,
    qty: Math.abs(row.netQuantity),
  };
  const priceRule = { code: 'PC', strike: targetStrike } as const;
  const exit = placeAlone(page, closingLeg(row), { priceRule, logContext });
  void tellTraded('Price check', orders, exit);
  await rearmIfRefused(page, 'PC', row, exit);
};

const handlePriceCheckRules = (row: PositionsStoryRow, price: number, page: TickPage): void => {
  const { cache, primary } = page;
  const rule = priceChecks.read(cache, row.instrumentId);
  if (!rule || rule.isApplied) return;
  const isReached = isPriceChecked(rule, price, primary.brokerName);
  if (isReached && !isBeingClosed(page, row)) void runPriceCheck(rule, row, page);
};

const handlePriceActionRules = (row: PositionsStoryRow, price: number, page: TickPage): void => {
  const { cache } = page;
  const rule = priceActions.read(cache, row.instrumentId);
  if (!rule || rule.isApplied || row.netQuantity > 0) return;
  const targetStrike = priceActionStrike(rule, row, price);
  if (targetStrike === undefined || isBeingClosed(page, row)) return;
  const orders = ordersAt(page, row, targetStrike);
  if (heldBackBy(page, actionOf(row), orders)) return;

  const key = priceActionRuleKey(row.instrumentId);
  cache.setQueryData(key, firedRule(rule, row, targetStrike));
  replaceLines(cache, isLineOf(key));
  const { strike, derivativeType, upperBound } = rule;
  const logContext = {
    strike,
    derivativeType,
    upperBound,
    ltp: price,
    message: 'Price Action Rule Triggered',
    strategy: 'PA',
    targetStrike,
    executedAt: now(),
  };
  const priceRule = { code: 'PA', strike: targetStrike } as const;
  const exit = placeAlone(page, closingLeg(row), { priceRule, logContext });
  void tellTraded('Price action', orders, exit);
  void rearmIfRefused(page, 'PA', row, exit);
};

/** Tests a new price against the price check and the price action of its position. */
export const followPriceRules = (row: PositionsStoryRow, price: number, page: TickPage): void => {
  if (row.netQuantity === 0) {
    finishPriceRules(row, page);
    return;
  }
  if (!mayRulesAct()) return;
  handlePriceCheckRules(row, price, page);
  handlePriceActionRules(row, price, page);
};
