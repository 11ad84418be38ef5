import type { ReactNode } from 'react';
import type { BrokerAccount } from '../../model';
import { type BrokerRow, textIn } from '../brokerRows';
import { textOf } from './frames';
import { kambalaFormat } from './kambalaFormat';
import { getKambalaWsUrl, loginRequest, ordersRequest, pricesRequest, userOf } from './kambalaRequests';
import { usePricedLine } from './pricedLine';
import { type StreamEnd, useBrokerStream } from './useBrokerStream';

const BATCH_FLUSH_INTERVAL_MS = 200;
const PRICE_MESSAGES = ['tf', 'tk', 'df', 'dk', 'lf', 'lk'];

/** Streams the orders of one Kambala account and, of the primary, the prices. */
export const useKambalaSubscription = (account: BrokerAccount): ReactNode =>
  useKambalaSocket(account, useBrokerStream(account, kambalaFormat));

/** Without `orders` the socket brings prices alone. */
export const useKambalaSocket = (account: BrokerAccount, orders?: StreamEnd): ReactNode =>
  usePricedLine({
    account,
    orders,
    session: userOf(account).uid && account.token?.interactive_token,
    batchInterval: BATCH_FLUSH_INTERVAL_MS,
    address: () => getKambalaWsUrl(account),
    onOpen: ({ send }) => {
      console.log('[Kambala WS] Connected:', getKambalaWsUrl(account));
      send(loginRequest(account));
    },
    onClose: () => console.warn('[Kambala WS] Disconnected. Reconnecting in 5s...'),
    priceRequests: (options) => [pricesRequest(options)],
    onFrame: (frame, line) => {
      const message: BrokerRow = JSON.parse(textOf(frame));
      const { t, s, tk, lp } = message;
      if (t === 'om') orders?.take('ORDER', message);
      else if (PRICE_MESSAGES.includes(textIn(t))) {
        // Messages that tell anything else about an instrument have no price, and must not replace one.
        if (tk && Number(lp) > 0) line.takePrice?.(Number(tk) || textIn(tk), Number(lp));
      } else if ((t === 'ck' || t === 'ak') && s === 'OK') {
        console.log('[Kambala WS] Authenticated successfully');
        if (orders) line.send(ordersRequest(account));
        line.joined();
      } else if (t === 'ck' || t === 'ak') {
        console.error('[Kambala WS] Authentication failed:', message.emsg || message.message || s);
        line.refused();
      }
    },
    words: { error: '[Kambala WS] WebSocket error:', badFrame: '[Kambala WS] Error parsing message:' },
  });
