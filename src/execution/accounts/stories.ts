import type { QueryClient } from '@tanstack/react-query';
import { type PositionsStory, positionsStoryKey, setting, userSettingsKey } from '../../model';
import { cacheFamily } from '../../model/page';

const shown = cacheFamily(positionsStoryKey);

/** What an order for all accounts goes by, where an account shows more than that; nothing at the others. */
export const storyOfToday = (cache: QueryClient, accountId: number): PositionsStory['ofToday'] => {
  const ofToday = shown.read(cache, accountId)?.ofToday;
  // Where the primary takes no orders, the trader exits what the row of a family account shows.
  return ofToday && !setting(cache.getQueryData(userSettingsKey), 'disable_primary') ? ofToday : undefined;
};

/** An order for many accounts asks for the stories hundreds of times before it leaves. */
export const stories = {
  /** What the page shows of an account. An order for that account alone goes by it. */
  readShown: shown.read,
  /** What an order for all accounts goes by. */
  read: (cache: QueryClient, accountId: number): Pick<PositionsStory, 'data'> | undefined => {
    const ofToday = storyOfToday(cache, accountId);
    return ofToday ? { data: ofToday } : shown.read(cache, accountId);
  },
};
