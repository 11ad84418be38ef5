import type { Sandbox, TradingAccount } from '../../../../sandbox';
import type { Dice } from '../common/dice';
import type { Trouble } from './plan';

const FEEDS = [
  'xtsmarket',
  'broadcast',
  'kotakfeed',
  'upstoxfeed',
  'angelonefeed',
  'greekfeed',
  'kambalafeed',
  'zerodhafeed',
];

/** Ways to cut the page off. Each returns what the diary says of it. */
export const cutLine: Record<
  Exclude<Trouble, 'reload' | 'sleep'>,
  (sandbox: Sandbox, clients: TradingAccount[], dice: Dice) => unknown
> = {
  'order line': ({ orderStreams }, clients, { pick }) => {
    const client = pick(clients);
    orderStreams.drop(client);
    return client.clientCode;
  },
  'price line': ({ faults }) => {
    const ends = FEEDS.map((feed) => faults.set(feed, { kind: 'dropReply', on: 'prices', times: 1 }));
    setTimeout(() => {
      for (const end of ends) end();
    }, 1500);
  },
  silence: ({ server, orderStreams }, clients) => {
    server.silence();
    for (const client of clients) orderStreams.lose(client);
  },
  network: ({ server }, _, { between }) => {
    const absence = between(300, 8000);
    void server.restart(absence);
    return absence;
  },
};
