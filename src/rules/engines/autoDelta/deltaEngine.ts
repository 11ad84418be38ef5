import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useState } from 'react';
import { type FlowResult, orderBookKey } from '../../../execution';
import { readPresentQuote } from '../../../marketdata';
import {
  BrokersAlias,
  getInstrumentDetails,
  hasExpired,
  indexContractExpirationsKey,
  type PositionsStoryRow,
  pause,
} from '../../../model';
import {
  useCacheEntry,
  useInstrumentStoreContext,
  useOrderStoreContext,
  useTimeStoreContext,
} from '../../../model/page';
import {
  awaitsTrigger,
  ordersIn,
  type ReportedOrder,
  rowsOf,
  useExecutionCooldowns,
} from '../../../orderupdates/page';
import { autoDeltaRuleKey } from '../../keys';
import { usePositionValueForInstrument } from '../../positionValue/positionValue';
import { sumNetValues } from '../../positionValue/summarize';
import type { AutoDeltaRule } from '../../records';
import { useAutoDelta } from '../../ruleEntries';
import type { TickPage } from '../../ticks/tickPage';
import { useIsAtmOld } from '../atmLimits/atmPremium';
import { findStrikeByPremium } from '../findStrikeByPremium';
import { heldBackBy, nameOpenOrder, waitsFor } from '../heldBackBy';
import { selectionOf, storyOf } from '../heldPositions';
import { mayRulesAct } from '../mayRulesAct';
import { optionPrices } from '../optionPrices';
import { isPausing, mustWait, placeForRule } from '../ruleOrders';
import { type SelectedContract, useSelectedContract } from '../selectedContract';
import { tellTraded } from '../tellTraded';
import { useMarketPass } from '../useMarketPass';
import { canBalance, decideAdjustment, namedStrikes, premiumsOf, targetOf } from './adjustments';
import { bandPriceOf, executedRule, isTriggered, writeAutoDeltaRule } from './deltaRule';
import { deltaOf } from './simulations';

export interface DeltaPage extends TickPage {
  contract: SelectedContract;
  hedgeDistance: number;
  /** Raised for five seconds after each order update, and after each execution. */
  guard: { current: boolean };
  raiseGuard: () => void;
  /** Whether the trader has pressed "Delta Now". */
  isRequested: boolean;
  clearRequest: () => void;
}

const RULE = 'Auto delta';
const BETWEEN_STARTS = 5000;
/**
 * The prices of one move of the market do not come together: the index may be there before the options, the call
 * before the put. A delta from some old and some new prices would size, or cause, a wrong adjustment.
 */
const PRICES_SETTLE = 250;

/** An open order for which the rule waits. A stop loss at the broker counts only once its price has been reached. */
const newOrder = ({ cache, primary }: TickPage): ReportedOrder | undefined => {
  const broker = primary.isPaperTrade ? BrokersAlias.PAPERTRADE : primary.brokerName;
  const rows = rowsOf(cache.getQueryData(orderBookKey(primary.id))?.data, broker);
  return ordersIn(rows, broker).find((order) => order.status === 'New' && !awaitsTrigger(cache, order));
};

/** The positions of the underlying and their values, if the rule is due; nothing while one of these is unknown. */
const dueBook = (rule: AutoDeltaRule, page: DeltaPage) => {
  const { cache, primary, hedgeDistance } = page;
  const selection = selectionOf(cache);
  const { underlying, expiry, atmStrike } = selection;
  // On the morning after the last day, the page may still show expired options.
  const positions = storyOf(cache, primary.id)?.filter(
    (row) => row.instrument === underlying && row.netQuantity && !hasExpired(row.tradingSymbol),
  );
  const priceOf = ({ instrumentId }: PositionsStoryRow) => readPresentQuote(cache, instrumentId);
  if (!positions?.every(priceOf)) return undefined;
  const values = sumNetValues(positions, priceOf);
  const isOutside = rule.isNeedRecheck || isTriggered(rule, deltaOf(values), bandPriceOf(cache, rule));
  const mayAct = canBalance(rule, { ...values, positions }) && !isPausing(cache, RULE);
  const isDue = page.isRequested || (isOutside && mayAct);
  if (!isDue || !expiry || !atmStrike) return undefined;
  const order = newOrder(page);
  nameOpenOrder(page, RULE, order);
  if (order || mustWait(page, RULE, positions)) return undefined;
  const lotSize = getInstrumentDetails(cache.getQueryData(indexContractExpirationsKey), underlying).LotSize;
  return lotSize ? { ...selection, ...values, positions, lotSize, hedgeDistance } : undefined;
};

/** Checks the same again after a wait, in which the rule may have been removed and the positions may have changed. */
const stillDueBook = (rule: AutoDeltaRule, page: DeltaPage) =>
  page.cache.getQueryData(autoDeltaRuleKey) === rule ? dueBook(rule, page) : undefined;

/** Restores the rule if nobody has taken its orders: that is no execution, and the band stays where it was. */
const takeBackIfRefused = async (cache: QueryClient, before: AutoDeltaRule, answer: Promise<FlowResult>) => {
  const executed = cache.getQueryData(autoDeltaRuleKey);
  if ((await answer) === 'refused' && cache.getQueryData(autoDeltaRuleKey) === executed)
    writeAutoDeltaRule(cache, before);
};

const execute = async (
  rule: AutoDeltaRule,
  before: NonNullable<ReturnType<typeof dueBook>>,
  page: DeltaPage,
) => {
  const { cache, primary, contract } = page;
  const premiums = premiumsOf(rule, before);
  const found = premiums && {
    CE: await findStrikeByPremium(premiums.CE, 'CE', contract),
    PE: await findStrikeByPremium(premiums.PE, 'PE', contract),
  };
  const { priceOf } = await optionPrices(cache, primary.brokerName);

  const book = stillDueBook(rule, page);
  const adjustment = book && decideAdjustment(rule, { ...book, priceOf }, found ?? namedStrikes(rule, book));
  if (!book || !adjustment) return;
  const { result, why, ...input } = adjustment;
  if (heldBackBy(page, RULE, input.orders)) return;
  writeAutoDeltaRule(cache, executedRule(rule, result - targetOf(rule, book), bandPriceOf(cache, rule)));
  page.raiseGuard();
  if (input.orders.length > 0) {
    const answer = placeForRule(page, RULE, { ...input, exitId: undefined });
    void tellTraded(RULE, input.orders, answer);
    void takeBackIfRefused(cache, rule, answer);
  } else {
    const text = why ?? 'nothing that it could trade brings the delta nearer to its target.';
    enqueueSnackbar(`Auto Delta: ${text}`, { variant: why ? 'error' : 'info' });
  }
};

/** Balances the calls and puts of the selected underlying, one execution at a time. */
export class AutoDeltaEngine {
  #isExecuting = false;
  #lastStart = Number.NEGATIVE_INFINITY;

  async pass(page: DeltaPage): Promise<void> {
    const rule = page.cache.getQueryData(autoDeltaRuleKey);
    // The end of an order makes the rule pause for five seconds. Its notice must not stand as long.
    if (waitsFor(page.cache, RULE, 'an order') && !(rule && newOrder(page))) nameOpenOrder(page, RULE);

    const hasJustBegun = performance.now() - this.#lastStart < BETWEEN_STARTS;
    if (!rule || this.#isExecuting || page.guard.current || hasJustBegun) return;
    if (Number(rule.currentCount) >= Number(rule.maxCount)) return this.#remove(page);
    if (!dueBook(rule, page)) return;

    this.#isExecuting = true;
    try {
      await pause(PRICES_SETTLE);
      const book = !page.guard.current && stillDueBook(rule, page);
      if (!book) return;
      this.#lastStart = performance.now();
      page.clearRequest();
      await execute(rule, book, page);
    } finally {
      this.#isExecuting = false;
    }
  }

  #remove(page: DeltaPage): void {
    if (newOrder(page)) return;
    writeAutoDeltaRule(page.cache, null);
    this.#lastStart = performance.now();
    enqueueSnackbar('Auto Delta rule has been removed after reaching max execution count.', {
      variant: 'info',
    });
  }
}

export const useDeltaExecuation = (): void => {
  const [engine] = useState(() => new AutoDeltaEngine());
  const contract = useSelectedContract();
  const isAtmOld = useIsAtmOld();
  const { hedgeDistance } = useOrderStoreContext();
  const { isDeltaExecutingRef: guard, autoDeltaButtonClicked: isRequested, ...time } = useTimeStoreContext();
  const { triggerExecutionCooldown: raiseGuard } = useExecutionCooldowns();
  const { data: values } = usePositionValueForInstrument();
  const { data: rule } = useAutoDelta();
  const { data: orderBook } = useCacheEntry(orderBookKey(useInstrumentStoreContext().primaryBroker.id));
  const clearRequest = () => time.setAutoDeltaButtonClicked(false);
  useMarketPass(
    'Error during delta neutral execution:',
    (page) => engine.pass({ ...page, contract, hedgeDistance, guard, raiseGuard, isRequested, clearRequest }),
    {
      watched: [values, rule, orderBook, isRequested],
      mayAct: () => (isRequested || mayRulesAct()) && !isAtmOld(),
    },
  );
};
