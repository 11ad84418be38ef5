import { useRef } from 'react';
import { type AtmValues, readQuote } from '../../../marketdata';
import { useAtmValues } from '../../../marketdata/page';
import { type InstrumentId, pause, type TradingSymbol } from '../../../model';
import { useWhenChanged } from '../../../model/page';
import type { PremiumRule, PremiumRuleLeg } from '../../records';
import { useCalendar, useChurning, useRatio } from '../../ruleEntries';
import { readSymbol } from '../orderLegs';
import { findAndPrice, type LegsPage, useLegsPage } from '../steps/legsPage';
import { refuseIfWaiting, type StepPage, takeSteps } from '../steps/ruleSteps';
import { readStepMarket } from '../steps/stepMarket';
import { type PremiumKind, premiumKinds } from './premiumKinds';
import { decidePremiumSteps, netPremium, premiumEntry } from './premiumSteps';

type IdOf = (symbol: TradingSymbol) => InstrumentId | undefined;

/** Until the entry a leg that is named by its distance follows the ATM strike. */
const symbolNow = (
  { isEntryDone }: PremiumRule,
  leg: PremiumRuleLeg,
  atmValues: AtmValues,
): TradingSymbol => {
  if (isEntryDone || leg.strikeType !== '1' || !leg.tradingSymbol) return leg.tradingSymbol;
  const { underlying, expiry, type } = readSymbol(leg.tradingSymbol);
  return `${underlying} ${expiry} ${type} ${(atmValues[underlying]?.atmPrice ?? 0) + leg.strike}`;
};

/** The rule with the legs and the premium of this moment; nothing while a leg has no price. */
const bringUpToDate = (
  page: LegsPage,
  kind: PremiumKind,
  rule: PremiumRule,
  atmValues: AtmValues,
  idOf: IdOf,
) => {
  const legs = rule.formData.map((leg) => {
    const tradingSymbol = symbolNow(rule, leg, atmValues);
    return tradingSymbol === leg.tradingSymbol
      ? leg
      : { ...leg, tradingSymbol, instrumentId: idOf(tradingSymbol) ?? 0 };
  });
  const priceOf = ({ instrumentId }: PremiumRuleLeg) =>
    instrumentId ? readQuote(page.cache, instrumentId) : 0;
  // A price may be there from a single request, and never move: the feed is asked for all legs.
  if (!kind.tradesTheChain) page.priceLegs(legs);
  if (!legs.every(priceOf)) return undefined;
  const hasMoved = legs.some((leg, place) => leg !== rule.formData[place]);
  const formData = hasMoved ? legs : rule.formData;
  return { rule: { ...rule, formData, currentPremium: netPremium(legs, priceOf) }, hasMoved };
};

/** Reads, decides, writes and hands over without a wait in between, so that no change of a screen gets lost. */
const followPremiums = (page: LegsPage, kind: PremiumKind, idOf: IdOf): void => {
  const { cache } = page;
  const market = readStepMarket(cache);
  const priced = kind.list
    .read(cache)
    .flatMap((rule) => bringUpToDate(page, kind, rule, market.atmValues, idOf) ?? []);
  const byMark = new Map(priced.map(({ rule }) => [rule.mark, rule]));
  kind.list.changeInCache(
    cache,
    ({ mark }) => byMark.has(mark),
    ({ mark }) => byMark.get(mark)!,
  );
  for (const { rule, hasMoved } of priced) {
    const steps = decidePremiumSteps({ kind, rule, market });
    if (hasMoved || steps.length > 0) void takeSteps(page, kind, rule, steps);
  }
};

/** It waits for the ids of legs that have moved, never for orders. */
export const runPremiumPass = async (page: LegsPage, kind: PremiumKind): Promise<void> => {
  if (kind.tradesTheChain) {
    return followPremiums(page, kind, (symbol) => {
      const { strike, type } = readSymbol(symbol);
      return page.strikes.get(`${strike}${type}`);
    });
  }
  const { atmValues } = readStepMarket(page.cache);
  const moved = kind.list
    .read(page.cache)
    .flatMap((rule) =>
      rule.formData.map((leg) => [symbolNow(rule, leg, atmValues), leg.tradingSymbol] as const),
    )
    .flatMap(([symbol, before]) => (symbol === before ? [] : symbol));
  const ids = moved.length > 0 ? await findAndPrice(page, moved) : undefined;
  followPremiums(page, kind, (symbol) => ids?.get(symbol));
};

const usePremiumRuleExecution = (kind: PremiumKind, useRules: () => unknown): void => {
  const page = useLegsPage();
  const { data: atmValues } = useAtmValues();
  const isBusy = useRef(false);
  useRules();

  const runPass = async () => {
    if (isBusy.current || kind.list.read(page.cache).length === 0) return;
    isBusy.current = true;
    try {
      await runPremiumPass(page, kind);
      if (kind.hold) await pause(kind.hold);
    } catch (failure) {
      console.error(kind.failure, failure);
    } finally {
      isBusy.current = false;
    }
  };
  useWhenChanged([atmValues], () => void runPass());
};

export const useChurningRuleExecution = () => usePremiumRuleExecution(premiumKinds.churning, useChurning);
export const useCalendarRuleExecution = () => usePremiumRuleExecution(premiumKinds.calendar, useCalendar);
export const useRatioRuleExecution = () => usePremiumRuleExecution(premiumKinds.ratio, useRatio);

/** Enters a waiting rule at its present premium, whatever its entry price. */
export const placePremiumRuleNow = (page: StepPage, kind: PremiumKind, waiting: PremiumRule): void => {
  if (refuseIfWaiting(kind, waiting)) return;
  const { average, stopLoss, target, currentPremium, entryPrice } = waiting;
  const rule = { ...waiting, average: average ?? 0, stopLoss: stopLoss ?? 0, target: target ?? 0 };
  const { name, orders, change } = premiumEntry({ kind, rule, market: readStepMarket(page.cache) });
  const message = 'Manual Entry - Place Order Now clicked';
  void takeSteps(page, kind, rule, [
    {
      name,
      orders,
      change: { ...change, entryPrice: Number(currentPremium.toFixed(2)) },
      logContext: { ordersData: orders, message, currentDuff: currentPremium, entryPrice },
    },
  ]);
};
