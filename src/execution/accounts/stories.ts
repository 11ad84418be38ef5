import type { QueryClient } from '@tanstack/react-query';
import { type PositionsStory, positionsStoryKey } from '../../model';
import { cacheFamily } from '../../model/page';

const shown = cacheFamily(positionsStoryKey);

/** An order for many accounts asks for them hundreds of times before it leaves. */
export const stories = {
  /** What the page shows of an account: an order for it alone is meant for that. */
  readShown: shown.read,
  /** What an order for all accounts goes by. */
  read: (cache: QueryClient, accountId: number): Pick<PositionsStory, 'data'> | undefined => {
    const story = shown.read(cache, accountId);
    return story?.ofToday ? { data: story.ofToday } : story;
  },
};
