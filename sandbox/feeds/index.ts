import type { Ground } from '../ground';
import { openAngelOneFeed } from './angelOne';
import { openBroadcast } from './broadcast';
import { openGreekFeed } from './greek';
import { openKotakFeed } from './kotak';
import { priceFeed } from './priceFeed';
import { openServerFeed } from './serverFeed';
import { openUpstoxFeed } from './upstox';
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
  openUpstoxFeed(sandbox);
  openKotakFeed(sandbox);
  openAngelOneFeed(sandbox);
  openGreekFeed(sandbox);
  openServerFeed(sandbox);
  return { xts };
};
