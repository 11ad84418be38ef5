import type { Ground } from '../ground';
import { openBroadcast } from './broadcast';
import { priceFeed } from './priceFeed';
import { openServerFeed } from './serverFeed';
import { XtsMarket } from './xtsMarket';

/** Everything that sends prices. */
export interface Feeds {
  xts: XtsMarket;
}

export const openFeeds = (sandbox: Pick<Ground, 'server' | 'market' | 'exchange' | 'faults'>): Feeds => {
  const xts = new XtsMarket(sandbox);
  sandbox.server.serve(xts.service);
  sandbox.server.serve(priceFeed(sandbox));
  openBroadcast(sandbox);
  openServerFeed(sandbox);
  return { xts };
};
