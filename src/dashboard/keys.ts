import { cacheKey } from '../model';
import type { IndexQuoteMap } from '../shell/records';

/** In the spot window: the spots and their days, as the main page has sent them last. */
export const indexQuotesKey = cacheKey<IndexQuoteMap>()('spot-window', 'quotes');
