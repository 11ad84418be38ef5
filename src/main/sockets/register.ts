import {
  connectServerFeedSocket,
  connectXtsMarketSocket,
  disconnectServerFeedSocket,
  disconnectXtsMarketSocket,
  reconnectXtsMarketSocket,
  sendServerFeedMessage,
} from '../../marketdata/main';
import type { Push } from '../../shell/channels';
import type { AppWindow, Platform } from '../../shell/platform';
import { registerGroup } from '../registerGroup';
import {
  connectAngelOneMarketSocket,
  disconnectAngelOneMarketSocket,
  sendAngelOneMarketMessage,
} from './angelOneMarket';
import {
  closeAngelOneOrderSockets,
  connectAngelOneOrderSocket,
  disconnectAngelOneOrderSocket,
} from './angelOneOrders';
import {
  closeMultiTradeInteractiveSockets,
  connectMultiTradeInteractiveSocket,
  disconnectMultiTradeInteractiveSocket,
  sendMultiTradeInteractiveMessage,
} from './multiTradeInteractive';
import {
  connectXtsInteractiveSocket,
  disconnectXtsInteractiveSockets,
  reconnectXtsInteractiveSocket,
} from './xtsInteractive';

/** The channels through which the page drives the sockets that the main process holds for it. */
export const wsXtsRegister = (platform: Platform, mainWindow: AppWindow): boolean => {
  const push: Push = (name, ...values) => mainWindow.push(name, ...values);

  return registerGroup('wsXtsRegister', () => {
    platform.handle('wsXtsMarket', (_, request) => connectXtsMarketSocket(request, push));
    platform.handle('dcXtsMarket', () => disconnectXtsMarketSocket(push));
    platform.listen('reconnectMarket', () => reconnectXtsMarketSocket());

    platform.handle('wsXtsInteractive', (_, request) => connectXtsInteractiveSocket(request, push));
    platform.handle('dcXtsInteractive', (_, id) => disconnectXtsInteractiveSockets(push, id));
    platform.listen('reconnectInteractive', (_, id) => reconnectXtsInteractiveSocket(id));

    platform.handle('wsAngleOne', (_, token, id) => connectAngelOneOrderSocket(token, id, push));
    platform.handle('dcwsAngleOne', (_, id) => disconnectAngelOneOrderSocket(id, push));

    platform.handle('wsMultitradeInteractive', (_, id, address) =>
      connectMultiTradeInteractiveSocket(id, address, push),
    );
    platform.handle('dcwsMultitradeInteractive', (_, id) => disconnectMultiTradeInteractiveSocket(id));
    platform.listen('send-multiTrade-interactive-socket-message', (_, id, text) =>
      sendMultiTradeInteractiveMessage(id, text),
    );

    // A reloaded page may no longer stream every account. The sockets of the others would reconnect for ever.
    mainWindow.onNewPage(closeAngelOneOrderSockets);
    mainWindow.onNewPage(closeMultiTradeInteractiveSockets);

    platform.handle('wsAngleOneMarket', (_, { brokerId, url }) =>
      connectAngelOneMarketSocket(brokerId, url, push),
    );
    platform.handle('dcwsAngleOneMarket', () => disconnectAngelOneMarketSocket(push));
    platform.listen('send-angleOne-socket-message', (_, text) => sendAngelOneMarketMessage(text));

    platform.handle('wsServer', (_, address) => connectServerFeedSocket(address, push));
    platform.handle('dcwsServer', () => disconnectServerFeedSocket(push));
    platform.listen('send-server-socket-message', (_, text) => sendServerFeedMessage(text));
  });
};
