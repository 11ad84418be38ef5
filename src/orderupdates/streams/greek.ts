import { greekSession } from '../../gateway';
import { greekAddress, greekLogin, greekRequest, greekText, useLine } from '../../marketdata/page';
import type { BrokerAccount } from '../../model';
import { logSocket } from '../duties/socketLog';
import { textOf } from './frames';
import { greekFormat } from './greekFormat';
import { useBrokerStream } from './useBrokerStream';

/** Streams the orders and trades of one Greek account, on a port apart from that of the prices. */
export const useGreekInteractive = (account: BrokerAccount): void => {
  const stream = useBrokerStream(account, greekFormat);
  const { id, MarketUrl, token } = account;
  useLine({
    account,
    carries: 'order updates',
    session: MarketUrl && token?.interactive_token,
    address: () => greekAddress(account, 'Iris_Port'),
    onOpen: ({ send }) => {
      logSocket(`[onopen] :${id} Connected ${WebSocket.OPEN}`);
      send(greekLogin(account));
      stream.joined();
    },
    heartbeat: () =>
      greekRequest(account, 'HeartBeat', { gcid: 'REST', sessionId: greekSession(account).sessionId }),
    onFrame: (frame) => {
      const { svcName, streaming_type, data } = JSON.parse(greekText(account, textOf(frame))).response ?? {};
      if (svcName === 'order') stream.take(streaming_type === 'TradeResponse' ? 'TRADE' : 'ORDER', data);
    },
    // Only the type of an event is logged, because the event also holds the socket's address.
    onError: () => logSocket(`[onerror] :${id} onerror ${WebSocket.CLOSED}  {"type":"error"}`),
    onClose: () => {
      logSocket(`[onclose] :${id} onclose ${WebSocket.CLOSED}  {"type":"close"}`);
      console.log('WebSocket closed. Reconnecting...');
    },
    words: { badFrame: 'Error parsing JSON:' },
  });
};
