import type { SocketDisconnect } from '../marketdata/channels';

export interface OrderUpdatesRequests {
  /** Takes an `XtsInteractiveSocketRequest` as JSON text. */
  wsXtsInteractive: (request: string) => void;
  /** Without an account every XTS order socket is closed. */
  dcXtsInteractive: (accountId?: number | '') => void;
  wsAngleOne: (accessToken: string, accountId: number) => void;
  dcwsAngleOne: (accountId: number) => void;
  wsMultitradeInteractive: (accountId: number, address: string) => void;
  dcwsMultitradeInteractive: (accountId: number) => void;
}

export interface OrderUpdatesMessages {
  reconnectInteractive: [accountId: number];
  /** Answered with one port, which the bridge hands to the page as the window message "interactive-port-ready". */
  'request-interactive-port': [];
  'send-multiTrade-interactive-socket-message': [accountId: number, text: string];
}

/** Why an XTS order socket has ended, or what closing it came to. */
export interface InteractiveDisconnect extends SocketDisconnect {
  message?: string;
}

export interface OrderUpdatesPushes {
  /** XTS order sockets, by account. */
  [connect: `interactive-connect-${number}`]: [{ connected: true }];
  [connectError: `interactive-connect_error-${number}`]: [error: unknown];
  [error: `interactive-error-${number}`]: [error: unknown];
  [logout: `interactive-logout-${number}`]: [];
  [joined: `interactive-joined-${number}`]: [];
  [disconnect: `interactive-disconnect-${number}`]: [InteractiveDisconnect];
  'interactive-disconnect-all': [{ disconnected: true; count: number }];
  /** Orders and trades come this way only until the page has asked for the interactive port. */
  [order: `interactive-order-${number}`]: [payload: unknown, accountId: number];
  [trade: `interactive-trade-${number}`]: [payload: unknown, accountId: number];

  /** AngelOne order sockets, by account. */
  [open: `onopen-${number}`]: [];
  [message: `onmessage-${number}`]: [text: string, accountId: number];
  [socketError: `onerror-${number}`]: [error: unknown];
  /** Also sent for a socket that was closed or replaced. Only a lost socket is opened again. */
  [close: `onClose-${number}`]: [event: { code: number; reason: string; isLost: boolean }];

  /** MultiTrade order sockets, by account. */
  [multiTradeOpen: `onopen-interactive-${number}`]: [];
  [multiTradeMessage: `onmessage-interactive-${number}`]: [frame: string];
  [multiTradeError: `onerror-interactive-${number}`]: [message: string];
  [multiTradeClose: `onClose-interactive-${number}`]: [{ wasClean: false }];
}
