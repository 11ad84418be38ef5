import type { ReactNode } from 'react';
import { feedIndexIds, feedVixId } from '../../marketdata';
import type { PricedOptions } from '../../marketdata/page';
import { type BrokerAccount, BrokersAlias, deployment, type InstrumentId } from '../../model';
import { usePricedLine } from './pricedLine';
import { type StreamEnd, useBrokerStream } from './useBrokerStream';
import { zerodhaFormat } from './zerodhaFormat';
import { parseZerodhaTickPackets } from './zerodhaPackets';

/** Streams the orders of one Zerodha account and, of the primary, the prices. */
export const useZerodhaSubscription = (account: BrokerAccount): ReactNode =>
  useZerodhaTicker(account, useBrokerStream(account, zerodhaFormat));

/** Without `orders` the ticker brings prices alone. */
export const useZerodhaTicker = (account: BrokerAccount, orders?: StreamEnd): ReactNode => {
  const session = account.token?.interactive_token;
  return usePricedLine({
    account,
    orders,
    session,
    batchInterval: 100,
    address: () => tickerAddress(session ?? ''),
    onOpen: ({ joined }) => {
      console.log('Zerodha WebSocket Connected');
      joined();
    },
    priceRequests: (options, isFirst) => [
      ...(isFirst ? requestsFor(indexIds()) : []),
      ...requestsFor(idsOf(options)),
    ],
    onFrame: (frame, { takePrice }) => {
      if (typeof frame !== 'string') return takePrice && parseZerodhaTickPackets(frame, takePrice);
      const { type, data } = JSON.parse(frame);
      if (type === 'order') orders?.take('ORDER', data);
    },
    words: { badFrame: 'Error processing binary data:' },
  });
};

/** The session reads "token <API key>:<access token>". */
const tickerAddress = (session: string): string => {
  const [api_key = '', access_token = ''] = session.replace('token ', '').split(':');
  const address = new URL(deployment().orderUpdates.zerodhaTickerUrl);
  address.search = String(new URLSearchParams({ api_key, access_token }));
  return address.href;
};

const indexIds = (): InstrumentId[] => [
  ...Object.values(feedIndexIds(BrokersAlias.Zerodha)),
  feedVixId(BrokersAlias.Zerodha),
];

const idsOf = ({ chain, custom, positions }: PricedOptions): InstrumentId[] =>
  [...chain, ...custom, ...positions].map(({ id }) => id);

/** Setting the mode alone may bring no prices. */
const requestsFor = (ids: InstrumentId[]): string[] => {
  const tokens = ids.map(Number).filter(Boolean);
  if (tokens.length === 0) return [];
  return [JSON.stringify({ a: 'subscribe', v: tokens }), JSON.stringify({ a: 'mode', v: ['ltp', tokens] })];
};
