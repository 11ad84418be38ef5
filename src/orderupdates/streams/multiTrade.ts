import { useLine } from '../../marketdata/page';
import type { BrokerAccount } from '../../model';
import { ipcBridge } from '../../shell/bridge/page';
import { partsOf } from './frames';
import { useMainProcessLine } from './mainProcessLine';
import { multiTradeFormat } from './multiTradeFormat';
import { useBrokerStream } from './useBrokerStream';

/** The session reads "<API key>:<request token>". */
const loginMessage = (session = ''): string => {
  const [API_KEY = '', REQUEST_TOKEN = ''] = session.split(':');
  return JSON.stringify({ Message: 'Login', API_KEY, REQUEST_TOKEN });
};

/** Streams the orders and trades of one MultiTrade account. On the desktop the main process holds the socket. */
export const useMultiTradeInteractive = (account: BrokerAccount): void => {
  const stream = useBrokerStream(account, multiTradeFormat);
  const { id, token } = account;
  const session = token?.interactive_token;
  const address = (token?.interactive_url ?? '').replace(/^http(s?):/, 'ws$1:');

  const takeFrame = (frame: string | ArrayBuffer) => {
    for (const { Message, data } of partsOf(frame)) {
      if (Message === 'Order') stream.take('ORDER', data);
      else if (Message === 'Trade') stream.take('TRADE', data);
    }
  };

  useMainProcessLine(account, ({ bridge, on, watch }) => {
    on(`onopen-interactive-${id}`, () => {
      watch.opened();
      bridge.send('send-multiTrade-interactive-socket-message', id, loginMessage(session));
      stream.joined();
    });
    on(`onmessage-interactive-${id}`, (_event, frame) => takeFrame(frame));
    on(`onClose-interactive-${id}`, watch.lost);
    bridge.invoke('wsMultitradeInteractive', id, address).catch(watch.lost);
    return () => bridge.invoke('dcwsMultitradeInteractive', id);
  });
  useLine({
    account,
    carries: 'order updates',
    isWanted: !ipcBridge(),
    session,
    address: () => address,
    onOpen: ({ send }) => {
      console.log('WebSocket interactive connected');
      send(loginMessage(session));
      stream.joined();
    },
    onFrame: takeFrame,
    onClose: () => console.log('WebSocket closed. Reconnecting...'),
  });
};
