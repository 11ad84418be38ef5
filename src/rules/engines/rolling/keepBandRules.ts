import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { feedIndexIds, readQuote, syntheticFuturesPriceKey } from '../../../marketdata';
import { hasExpired, type InstrumentId, type PositionsStoryRow, primaryBrokerKey } from '../../../model';
import { useInstrumentStoreContext, usePositionStories, useWhenChanged } from '../../../model/page';
import { isPriceRuleLine, readDescriptions } from '../../descriptions';
import { useAllRollingRules, useAllStraddleRules, useAllStrangleRules } from '../../ruleEntries';
import { rowsOfRule } from '../contractOfRule';
import { selectionOf } from '../heldPositions';
import { hasOrdersOut } from '../ruleOrders';
import {
  areLegsOpen,
  type BandKind,
  type BandRule,
  bandKinds,
  hasFlatLeg,
  rolledRule,
  rollNameOf,
} from './bandRules';
import { goOnNamingLegs } from './endedBandRules';
import { endRulesCutOff, tellLegClosed } from './refusedBandRolls';
import { changeBandRules, readBandRules } from './ruleLists';

type Rows = readonly PositionsStoryRow[];

/** Whether the trader holds the rule's pair no longer in its own contract, but in the selected one. */
export const hasMovedOn = (cache: QueryClient, rule: BandRule, rows: Rows): boolean =>
  !areLegsOpen(rule, rowsOfRule(cache, rule, rows)) && areLegsOpen(rule, rows, selectionOf(cache));

/** Lets armed straddle and strangle rules move on with the trader, and removes those of which a leg has been closed. */
const updateStrikeRules = (cache: QueryClient, indexId: InstrumentId, rows: Rows): void => {
  const primary = cache.getQueryData(primaryBrokerKey);
  // The next price ends a rule whose contract has expired, and names what is open at its strikes by then.
  const isArmed = (rule: BandRule) => !rule.isApplied && !hasExpired(rule.contract);
  const isMoving = (rule: BandRule) => isArmed(rule) && hasMovedOn(cache, rule, rows);
  const isOver = (rule: BandRule) =>
    isArmed(rule) && !isMoving(rule) && hasFlatLeg(rule, rowsOfRule(cache, rule, rows));
  for (const kind of bandKinds) {
    const before = readBandRules(cache, kind, indexId);
    const ended = before.filter(isOver);
    if (ended.length === 0 && !before.some(isMoving)) continue;
    changeBandRules(cache, kind, indexId, (rules) =>
      rules.flatMap((rule) => (isOver(rule) ? [] : isMoving(rule) ? { ...rule, contract: undefined } : rule)),
    );
    if (!primary) continue;
    for (const rule of ended)
      tellLegClosed({ cache, primary }, { kind, rule, indexId }, rowsOfRule(cache, rule, rows));
  }
};

/**
 * Arms the rules that have rolled again, at their new strikes, once positions are open there. Until a rule's own roll
 * is over, these may be the old legs of a neighbouring rule that is about to move them away.
 */
export const rearmRolledRules = (cache: QueryClient, indexId: InstrumentId, rows: Rows): void => {
  const selection = selectionOf(cache);
  const primary = cache.getQueryData(primaryBrokerKey);
  const successorOf = (rule: BandRule, kind: BandKind): BandRule | undefined => {
    if (!rule.isApplied || (primary && hasOrdersOut({ cache, primary }, rollNameOf(kind, rule))))
      return undefined;
    const price = rule.isSynth ? cache.getQueryData(syntheticFuturesPriceKey) : readQuote(cache, indexId);
    const next = rolledRule(rule, rule.appliedAction ?? (Number(price) > rule.upperBound ? 'UP' : 'DOWN'));
    return areLegsOpen(next, rows, selection) ? next : undefined;
  };
  for (const kind of bandKinds) {
    if (!readBandRules(cache, kind, indexId).some((rule) => successorOf(rule, kind))) continue;
    changeBandRules(cache, kind, indexId, (rules) => rules.map((rule) => successorOf(rule, kind) ?? rule));
  }
};

export const keepBandRules = (cache: QueryClient, indexIds: readonly InstrumentId[], rows: Rows): void => {
  const isAnyPriceRuleActive = readDescriptions(cache).some(isPriceRuleLine);
  for (const indexId of indexIds) {
    if (!isAnyPriceRuleActive) updateStrikeRules(cache, indexId, rows);
    rearmRolledRules(cache, indexId, rows);
  }
};

/** The rules of the rolling form, of every underlying that the primary's feed prices. */
export const useRollingFormRules = () => {
  const indexIds = Object.values(feedIndexIds(useInstrumentStoreContext().thirdPartyBroker));
  return {
    indexIds,
    rolling: useAllRollingRules(indexIds).data,
    straddles: useAllStraddleRules(indexIds).data,
    strangles: useAllStrangleRules(indexIds).data,
  };
};

/** Brings the stored lists into the cache, and keeps straddle and strangle rules in line with the positions. */
export const useBandRuleKeeping = (): void => {
  const cache = useQueryClient();
  const { primaryBroker, instrumentName, instrumentExpiry } = useInstrumentStoreContext();
  const { data: story } = usePositionStories(primaryBroker.id);
  const { indexIds } = useRollingFormRules();
  useWhenChanged([story, instrumentName, instrumentExpiry], () => {
    if (story) keepBandRules(cache, indexIds, story.data);
  });
  const isLoaded = story !== undefined;
  useWhenChanged([isLoaded], () => {
    if (!isLoaded) return;
    goOnNamingLegs(cache);
    endRulesCutOff(cache, indexIds);
  });
};
