import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { feedIndexIds, readQuote, syntheticFuturesPriceKey } from '../../../marketdata';
import { type InstrumentId, type PositionsStoryRow, primaryBrokerKey } from '../../../model';
import { useInstrumentStoreContext, usePositionStories, useWhenChanged } from '../../../model/page';
import { isPriceRuleLine, readDescriptions } from '../../descriptions';
import { useAllRollingRules, useAllStraddleRules, useAllStrangleRules } from '../../ruleEntries';
import { selectionOf, storyOf } from '../heldPositions';
import { hasOrdersOut, ordersEnded } from '../ruleOrders';
import { areLegsOpen, type BandRule, bandKeyOf, bandKinds, hasFlatLeg, rolledRule } from './bandRules';
import { changeBandRules, readBandRules } from './ruleLists';

type Rows = readonly PositionsStoryRow[];

/** Removes the armed straddle and strangle rules of which a leg has been closed. */
const updateStrikeRules = (cache: QueryClient, indexId: InstrumentId, rows: Rows): void => {
  const selection = selectionOf(cache);
  const isOver = (rule: BandRule) => !rule.isApplied && hasFlatLeg(rule, rows, selection);
  for (const kind of bandKinds) {
    if (!readBandRules(cache, kind, indexId).some(isOver)) continue;
    changeBandRules(cache, kind, indexId, (rules) => rules.filter((rule) => !isOver(rule)));
  }
};

/** Arms the rules that have rolled again, at their new strikes, once the positions are there. */
const refreshAppliedRules = (cache: QueryClient, indexId: InstrumentId, rows: Rows): void => {
  const selection = selectionOf(cache);
  const successorOf = (rule: BandRule): BandRule | undefined => {
    if (!rule.isApplied) return undefined;
    const price = rule.isSynth ? cache.getQueryData(syntheticFuturesPriceKey) : readQuote(cache, indexId);
    const next = rolledRule(rule, rule.appliedAction ?? (Number(price) > rule.upperBound ? 'UP' : 'DOWN'));
    return areLegsOpen(next, rows, selection) ? next : undefined;
  };
  const primary = cache.getQueryData(primaryBrokerKey);
  for (const kind of bandKinds) {
    // Until its own roll is over, the legs at its new strikes may be those that a neighbour is about to leave.
    const isRolling = (rule: BandRule): boolean => {
      const name = `${kind} ${bandKeyOf(rule)}`;
      if (!primary || !hasOrdersOut({ cache, primary }, name)) return false;
      const lookAgain = () => refreshAppliedRules(cache, indexId, storyOf(cache, primary.id) ?? []);
      void ordersEnded({ cache, primary }, name).then(lookAgain);
      return true;
    };
    const due = readBandRules(cache, kind, indexId).filter((rule) => successorOf(rule) && !isRolling(rule));
    if (due.length === 0) continue;
    const isDue = (rule: BandRule) => due.some((each) => bandKeyOf(each) === bandKeyOf(rule));
    changeBandRules(cache, kind, indexId, (rules) =>
      rules.map((rule) => (isDue(rule) && successorOf(rule)) || rule),
    );
  }
};

export const keepBandRules = (cache: QueryClient, indexIds: readonly InstrumentId[], rows: Rows): void => {
  const isAnyPriceRuleActive = readDescriptions(cache).some(isPriceRuleLine);
  for (const indexId of indexIds) {
    if (!isAnyPriceRuleActive) updateStrikeRules(cache, indexId, rows);
    refreshAppliedRules(cache, indexId, rows);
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
};
