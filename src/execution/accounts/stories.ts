import { positionsStoryKey } from '../../model';
import { cacheFamily } from '../../model/page';

/** What each account holds. An order for many accounts asks for it hundreds of times before it leaves. */
export const stories = cacheFamily(positionsStoryKey);
