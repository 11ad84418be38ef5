import { BrokerServerMapper } from '../../gateway';
import type { BrokerAccount } from '../../model';
import { openEventSocket } from '../../shell';
import { type IpcBridge, ipcBridge } from '../../shell/bridge/page';
import type { InteractiveDisconnect } from '../channels';
import type { XtsInteractiveSocketRequest } from '../records';
import { listenTo } from './mainProcessLine';
import { takeMessage } from './messages';

/** What the connection to an XTS order server tells its account's stream. */
export interface XtsOrderListener {
  /** The session has begun, or begun again. */
  onJoined: () => void;
  onLogout: () => void;
  onDisconnect: (event: InteractiveDisconnect) => void;
}

/** What opens an account's socket. Undefined if something is missing without which the server refuses everybody. */
export const socketRequest = (account: BrokerAccount): XtsInteractiveSocketRequest | undefined => {
  const { token, interactiveUserId: userID, brokerServer, id } = account;
  if (!token?.interactive_url || !token.interactive_token || !userID) return undefined;
  const { origin, pathname } = new URL(token.interactive_url);
  const server = BrokerServerMapper[brokerServer] ?? BrokerServerMapper['XTS-Other'];
  return {
    interactiveUrl: origin,
    socketPath: server!.socketPath(pathname),
    data: {
      token: token.interactive_token,
      userID,
      publishFormat: 'JSON',
      broadcastMode: 'Full',
      apiType: 'INTERACTIVE',
    },
    brokerId: id,
  };
};

/** Connects on the desktop, where the main process holds the socket. Returns what ends the connection. */
export const connectByMainProcess = (
  bridge: IpcBridge,
  request: XtsInteractiveSocketRequest,
  listener: XtsOrderListener,
): (() => void) => {
  const id = request.brokerId;
  const { on, end } = listenTo(bridge);
  const reconnect = () => bridge.send('reconnectInteractive', id);

  on(`interactive-connect-${id}`, () => console.log(`[${id}] interactive connected`));
  on(`interactive-connect_error-${id}`, (_event, error) => console.error(`[${id}] connect_error`, error));
  on(`interactive-error-${id}`, (_event, error) => console.error(`[${id}] error`, error));
  on(`interactive-joined-${id}`, () => listener.onJoined());
  on(`interactive-logout-${id}`, () => {
    listener.onLogout();
    reconnect();
  });
  on(`interactive-disconnect-${id}`, (_event, event) => {
    listener.onDisconnect(event);
    reconnect();
  });
  // Orders and trades come this way only until the page has its port.
  on(`interactive-order-${id}`, (_event, payload) => takeMessage({ type: 'ORDER', brokerId: id, payload }));
  on(`interactive-trade-${id}`, (_event, payload) => takeMessage({ type: 'TRADE', brokerId: id, payload }));

  bridge.invoke('wsXtsInteractive', JSON.stringify(request)).catch((error) => console.error(error));
  return () => {
    end();
    bridge.invoke('dcXtsInteractive', id).catch((error) => console.error(error));
  };
};

/** The main process keeps its sockets through a reload, even those of accounts that are no longer streamed. */
export const closeEarlierXtsSockets = (): void =>
  void ipcBridge()
    ?.invoke('dcXtsInteractive')
    .catch((error) => console.error(error));

/** Connects in a plain browser, where the page holds the socket. Returns what ends the connection. */
export const connectByPage = (
  { interactiveUrl, socketPath, data: query, brokerId: id }: XtsInteractiveSocketRequest,
  { onJoined, onLogout, onDisconnect }: XtsOrderListener,
): (() => void) => {
  const socket = openEventSocket(interactiveUrl, { path: socketPath, query });
  socket.on('connect', () => console.log(`[${id}] interactive connected`));
  for (const event of ['connect_error', 'error', 'logout', 'disconnect']) {
    // Only the text is logged, because a failure also holds the address, and with it the token.
    socket.on(event, (details) => console.error(`[${id}] ${event}`, String(details ?? '')));
  }
  socket.on('logout', onLogout);
  socket.on('disconnect', (reason) => {
    if (reason !== 'io client disconnect') onDisconnect({ disconnected: true, reason: String(reason) });
    // After this end the client does not connect again by itself.
    if (reason === 'io server disconnect') socket.connect();
  });
  socket.on('joined', onJoined);
  socket.on('order', (payload) => takeMessage({ type: 'ORDER', brokerId: id, payload }));
  socket.on('trade', (payload) => takeMessage({ type: 'TRADE', brokerId: id, payload }));
  return () => void socket.disconnect();
};
