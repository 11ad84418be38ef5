import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useRef } from 'react';
import { isOpeningAny } from '../../execution/underway';
import type { PositionsStoryRow } from '../../model';
import { useInstrumentStoreContext, usePositionStories } from '../../model/page';
import { areExitsAnswered } from '../closedBook';
import { isRollUnanswered } from './ruleOrders';

const FLAT_FOR = 5000;
const LOOK_AGAIN = 250;

/**
 * Acts after each change of the primary's positions that leaves none of those that count. A roll is flat between its
 * two fills, so the positions must have been flat for some seconds, and nothing may be about to open.
 */
export const useWhenFlat = (counts: (row: PositionsStoryRow) => boolean, act: () => void): void => {
  const cache = useQueryClient();
  const { primaryBroker } = useInstrumentStoreContext();
  const { data: story } = usePositionStories(primaryBroker.id);
  const flatStory = story?.data.some(counts) ? undefined : story;
  const since = useRef<number>(undefined);
  const actNow = useEffectEvent(act);

  useEffect(() => {
    since.current = flatStory && (since.current ?? performance.now());
    if (since.current === undefined) return;
    const due = since.current + FLAT_FOR;
    const timer = setInterval(() => {
      const isUndecided = isRollUnanswered(cache) || isOpeningAny(cache, primaryBroker.id);
      if (performance.now() < due || isUndecided || !areExitsAnswered(cache, primaryBroker.id)) return;
      clearInterval(timer);
      actNow();
    }, LOOK_AGAIN);
    return () => clearInterval(timer);
  }, [cache, flatStory, primaryBroker.id]);
};
