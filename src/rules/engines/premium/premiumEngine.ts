import type { QueryClient } from '@tanstack/react-query';
import { useRef } from 'react';
import { type AtmValues, readPresentQuote } from '../../../marketdata';
import { useAtmValues } from '../../../marketdata/page';
import { atStrike, type InstrumentId, pause, readSymbol, type TradingSymbol } from '../../../model';
import { useWhenChanged } from '../../../model/page';
import { type PremiumRule, type PremiumRuleLeg, STRIKE_TYPES } from '../../records';
import { useCalendar, useChurning, useRatio } from '../../ruleEntries';
import { endExpired } from '../contractOfRule';
import { mayRulesAct } from '../mayRulesAct';
import { tellPriceMissing } from '../optionPrices';
import { findAndPrice, type LegsPage, useLegsPage } from '../steps/legsPage';
import { refuseIfWaiting, type StepPage, takeSteps } from '../steps/ruleSteps';
import { readStepMarket } from '../steps/stepMarket';
import { watchMissingPrice } from '../steps/watchMissingPrice';
import { tellTraded } from '../tellTraded';
import { type PremiumKind, premiumKinds } from './premiumKinds';
import { decidePremiumSteps, netPremium, premiumEntry } from './premiumSteps';

type Ids = ReadonlyMap<TradingSymbol, InstrumentId> | undefined;

/** The option that a leg names now. Until the entry, a leg that is named by its distance follows the ATM strike. */
const symbolNow = (
  { isEntryDone }: PremiumRule,
  leg: PremiumRuleLeg,
  atmValues: AtmValues,
): TradingSymbol => {
  if (isEntryDone || leg.strikeType !== STRIKE_TYPES.OFFSET || !leg.tradingSymbol) return leg.tradingSymbol;
  const { underlying } = readSymbol(leg.tradingSymbol);
  return atStrike(leg.tradingSymbol, (atmValues[underlying]?.atmPrice ?? 0) + leg.strike);
};

/** Whether the leg has the id of this option. A leg may have been stored before its id was found. */
const isFound = (leg: PremiumRuleLeg, symbol: TradingSymbol): boolean =>
  symbol === leg.tradingSymbol && Boolean(leg.instrumentId);

const priceOf = (cache: QueryClient, { instrumentId }: PremiumRuleLeg) =>
  instrumentId ? readPresentQuote(cache, instrumentId) : undefined;

/** The rule with the legs and the premium of this moment; nothing while a leg has no price. */
const bringUpToDate = (
  page: LegsPage,
  kind: PremiumKind,
  rule: PremiumRule,
  atmValues: AtmValues,
  ids: Ids,
) => {
  const legs = rule.formData.map((leg) => {
    const tradingSymbol = symbolNow(rule, leg, atmValues);
    return isFound(leg, tradingSymbol)
      ? leg
      : { ...leg, tradingSymbol, instrumentId: ids?.get(tradingSymbol) ?? 0 };
  });
  // The feed is asked for all legs: a price that came from a single request would never move.
  page.priceLegs(legs);
  const unpriced = legs.find((leg) => !priceOf(page.cache, leg));
  watchMissingPrice(kind, rule, unpriced?.tradingSymbol);
  if (unpriced) return undefined;
  const hasMoved = legs.some((leg, place) => leg !== rule.formData[place]);
  const formData = hasMoved ? legs : rule.formData;
  const currentPremium = netPremium(legs, (leg) => priceOf(page.cache, leg));
  return { rule: { ...rule, formData, currentPremium }, hasMoved };
};

/** Reads, decides, writes and hands over without a wait in between, so that no change from a screen gets lost. */
const followPremiums = (page: LegsPage, kind: PremiumKind, ids: Ids): void => {
  const { cache } = page;
  const market = readStepMarket(cache);
  const priced = kind.list
    .read(cache)
    .flatMap((rule) => bringUpToDate(page, kind, rule, market.atmValues, ids) ?? []);
  const byMark = new Map(priced.map(({ rule }) => [rule.mark, rule]));
  kind.list.changeInCache(
    cache,
    ({ mark }) => byMark.has(mark),
    ({ mark }) => byMark.get(mark)!,
  );
  for (const { rule, hasMoved } of priced) {
    const steps = mayRulesAct() ? decidePremiumSteps({ kind, rule, market }) : [];
    if (!hasMoved && steps.length === 0) continue;
    void takeSteps(page, kind, rule, steps).then((results) => {
      for (const [place, { name, orders }] of steps.entries())
        void tellTraded(`${kind.titleOf(rule)}: ${name}`, orders, results[place]);
    });
  }
};

/**
 * Runs all rules of a kind once. The pass waits for the ids of legs that have moved, never for orders. It looks the ids
 * up by symbol, since the option chain may show another contract, or end before the leg.
 */
export const runPremiumPass = async (page: LegsPage, kind: PremiumKind): Promise<void> => {
  endExpired(page.cache, kind);
  const { atmValues } = readStepMarket(page.cache);
  const wanted = kind.list.read(page.cache).flatMap((rule) =>
    rule.formData.flatMap((leg) => {
      const symbol = symbolNow(rule, leg, atmValues);
      return isFound(leg, symbol) ? [] : symbol;
    }),
  );
  followPremiums(page, kind, wanted.length > 0 ? await findAndPrice(page, wanted) : undefined);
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
  // Without a price the premium is the one that was stored, which may be hours old.
  if (!waiting.formData.every((leg) => priceOf(page.cache, leg))) {
    tellPriceMissing('option');
    return;
  }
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
