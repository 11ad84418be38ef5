import { useRef } from 'react';
import { atmValuesKey, feedIndexIds, readQuote } from '../../../marketdata';
import { type InstrumentId, now } from '../../../model';
import { isUpdatedRollingKey } from '../../keys';
import type { RollingRule } from '../../records';
import type { TickPage } from '../../ticks/tickPage';
import { isHedgeComing, isOverStrikeLimit, nameHedges } from '../heldBackBy';
import { storyOf } from '../heldPositions';
import { isPausing, mustWait, placeForRule } from '../ruleOrders';
import { tellIfTaken } from '../tellTraded';
import { useMarketPass } from '../useMarketPass';
import { breakOf } from './bandRules';
import { decideRolling, positionsToRoll } from './decideRolling';
import { changeRollingRules, hasSameScope, readRollingRules } from './ruleLists';

const BETWEEN_PASSES = 1000;

const isSame = (one: RollingRule, other: RollingRule): boolean =>
  JSON.stringify(one) === JSON.stringify(other);

const followRule = (rule: RollingRule, indexId: InstrumentId, page: TickPage): void => {
  const { cache, primary } = page;
  const { instrumentName: underlying, derivativeType } = rule;
  const price = rule.isSynth
    ? cache.getQueryData(atmValuesKey)?.[underlying]?.syntheticFuturesPrice
    : readQuote(cache, indexId);
  const rows = storyOf(cache, primary.id);
  if (!price || !rows) return;
  const direction = breakOf(rule, price);
  const name = `Rolling ${underlying} ${derivativeType} ${rule.transType}`;
  const { orders, hedges, next } = decideRolling(rule, direction, rows);
  nameHedges(page, name, hedges);
  // Where nothing is due, the rule stays as it is.
  if (isSame(next, rule) || isPausing(cache, name) || mustWait(page, name, positionsToRoll(rule, rows)))
    return;
  if (isHedgeComing(page, orders) || isOverStrikeLimit(page, name, orders)) return;

  const put = (wanted: RollingRule, isMeant: (each: RollingRule) => boolean) => {
    changeRollingRules(cache, indexId, (rules) => rules.map((each) => (isMeant(each) ? wanted : each)));
    cache.setQueryData(isUpdatedRollingKey, true);
  };
  put(next, (each) => hasSameScope(each, rule));
  if (orders.length === 0) return;
  const message = `Rolling Rule Triggered for ${underlying}`;
  const logContext = { message: `${message} - ${derivativeType}`, executedAt: now() };
  const answer = placeForRule(page, name, { orders, logContext, isRoll: true });
  void tellIfTaken(`${message} (${derivativeType})`, answer);
  void answer.then((result) => {
    // The positions have stayed: with a moved band they would be rolled from the wrong strike.
    if (result === 'refused') put(rule, (each) => isSame(each, next));
  });
};

export const followRollingRules = (page: TickPage): void => {
  for (const indexId of Object.values(feedIndexIds(page.primary.brokerName))) {
    for (const rule of readRollingRules(page.cache, indexId)) followRule(rule, indexId, page);
  }
};

/** Rolls all positions of a type and side when their underlying leaves its band. */
export const useRollingRuleExecution = (): void => {
  const lastPass = useRef(Number.NEGATIVE_INFINITY);
  useMarketPass('Error in useRollingRuleExecution:', (page) => {
    if (performance.now() - lastPass.current < BETWEEN_PASSES) return;
    lastPass.current = performance.now();
    followRollingRules(page);
  });
};
