import type { QueryClient } from '@tanstack/react-query';
import { type PositionsStory, positionsStoryKey, setting, userSettingsKey } from '../../model';
import { cacheFamily } from '../../model/page';

const shown = cacheFamily(positionsStoryKey);

/** An order for many accounts asks for them hundreds of times before it leaves. */
export const stories = {
  /** What the page shows of an account: an order for it alone is meant for that. */
  readShown: shown.read,
  /** What an order for all accounts goes by. */
  read: (cache: QueryClient, accountId: number): Pick<PositionsStory, 'data'> | undefined => {
    const story = shown.read(cache, accountId);
    // Beside a primary that takes no orders he exits what the row of a family account shows.
    if (!story?.ofToday || setting(cache.getQueryData(userSettingsKey), 'disable_primary')) return story;
    return { data: story.ofToday };
  },
};
