import { useLine } from '../../marketdata/page';
import { type BrokerAccount, deployment } from '../../model';
import { messageIn } from './frames';
import { kotakFormat } from './kotakFormat';
import { useBrokerStream } from './useBrokerStream';

/** The broker reads JSON without any double quote. */
const connectionRequest = ({ token }: BrokerAccount): string =>
  JSON.stringify({
    type: 'cn',
    Authorization: token?.interactive_token,
    Sid: token?.sid,
    src: 'WEB',
  }).replaceAll('"', '');

/** Streams the orders and positions of one Kotak account. */
export const useKotakInteractive = (account: BrokerAccount): void => {
  const stream = useBrokerStream(account, kotakFormat);
  useLine({
    account,
    carries: 'order updates',
    session: account.token?.interactive_token,
    address: () => deployment().orderUpdates.kotakOrderSocketUrl,
    onOpen: ({ send }) => {
      send(connectionRequest(account));
      stream.joined();
    },
    onFrame: (frame) => {
      const { type, data } = messageIn(frame) ?? {};
      if (type === 'order') stream.take('ORDER', data);
      else if (type === 'position') stream.take('POSITION', data);
    },
    onClose: () => console.warn('[Kotak Interactive Socket]: Closed'),
    words: {
      error: '[Kotak Interactive Socket]: Error',
      retry: '[Kotak Interactive Socket]: Attempting reconnect...',
    },
  });
};
