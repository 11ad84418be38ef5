import type { PriceBatch, XtsMarketSocketRequest } from '../records';
import { connectByPage } from '../xts/connections';

/** What a real browser does with the XTS feed: the newest price of each instrument that it has heard of. */
const seen = { joined: 0, prices: {} as Record<string, number>, end: () => {} };

const follow = (request: XtsMarketSocketRequest): void => {
  seen.end = connectByPage(request, {
    onPrices: (batch: PriceBatch) => Object.assign(seen.prices, Object.fromEntries(batch)),
    onJoined: () => {
      seen.joined += 1;
    },
    onFailure: () => {},
    onDisconnect: () => {},
  });
};

export type BrowserFeed = { follow: typeof follow; seen: typeof seen };
Object.assign(globalThis, { browserFeed: { follow, seen } satisfies BrowserFeed });
