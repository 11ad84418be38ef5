import { createRoot } from 'react-dom/client';
import { MemoryRouter } from 'react-router';
import { type BrokerAccount, brokerAccountsKey, positionsStoryKey, userSettingsKey } from '../../model';
import { createQueryCache } from '../../model/page';
import { OrderStream } from '../duties/orderStream';
import { StreamProviders } from './StreamProviders';

const cache = createQueryCache();

/** Chromium lets timers that follow one another run every four milliseconds. */
const TIMER_INTERVAL = 4;

/** Mounts the order streams of the accounts. `workers` are the programs of their workers, by file name. */
export const openStreams = (accounts: BrokerAccount[], workers: Record<string, string>): void => {
  globalThis.Worker = class extends Worker {
    constructor(address: string | URL, options?: WorkerOptions) {
      const code = workers[String(address).split('/').at(-1)!];
      super(code ? URL.createObjectURL(new Blob([code], { type: 'text/javascript' })) : address, options);
    }
  };
  cache.setQueryData(userSettingsKey, { isNetWise: 1 });
  cache.setQueryData(brokerAccountsKey, { data: accounts });
  createRoot(document.createElement('div')).render(
    <MemoryRouter>
      <StreamProviders cache={cache} />
    </MemoryRouter>,
  );
};

const storyOf = (accountId: number) => cache.getQueryData(positionsStoryKey(accountId))?.data ?? [];

/** Net quantities by account and symbol. */
export const holdings = (accountIds: number[]): Record<string, number>[] =>
  accountIds.map((id) => Object.fromEntries(storyOf(id).map((row) => [row.tradingSymbol, row.netQuantity])));

/** When messages were taken in, and the longest time for which the page could do nothing else. */
const seen = { messages: 0, start: 0, end: 0, longestPause: 0 };

export const burst = () => ({ ...seen });
export const nextBurst = () => void Object.assign(seen, { messages: 0, start: 0, end: 0, longestPause: 0 });

for (const method of ['updatedOrder', 'updatedTrade', 'updatedPosition'] as const) {
  const original = OrderStream.prototype[method];
  OrderStream.prototype[method] = function (this: OrderStream, message) {
    seen.start ||= performance.now();
    original.call(this, message);
    seen.messages += 1;
    seen.end = performance.now();
  };
}

let last = performance.now();
setInterval(() => {
  const time = performance.now();
  if (seen.start) seen.longestPause = Math.max(seen.longestPause, time - last - TIMER_INTERVAL);
  last = time;
}, 0);
