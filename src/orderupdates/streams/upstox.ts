import { authorizeUpstox, useLine } from '../../marketdata/page';
import { type BrokerAccount, deployment } from '../../model';
import { partsOf } from './frames';
import { upstoxFormat } from './upstoxFormat';
import { useBrokerStream } from './useBrokerStream';

const AUTHORIZE = '/feed/portfolio-stream-feed/authorize';

/** Streams the orders of one Upstox account. */
export const useUpstoxinteractive = (account: BrokerAccount): void => {
  const stream = useBrokerStream(account, upstoxFormat);
  const token = account.token?.interactive_token ?? '';
  useLine({
    account,
    carries: 'order updates',
    session: token,
    address: () => authorizeUpstox(deployment().orderUpdates.upstoxOrdersApiUrl + AUTHORIZE, token),
    onOpen: () => {
      console.log('Upstox Intractive WebSocket connected');
      stream.joined();
    },
    onFrame: (frame) => {
      for (const update of partsOf(frame)) {
        if (update.update_type === 'order') stream.take('ORDER', update);
        else if (update.Message === 'position') stream.take('POSITION', update);
      }
    },
    onClose: () => console.log('WebSocket closed. Reconnecting...'),
  });
};
