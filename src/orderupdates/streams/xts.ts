import { useQueryClient } from '@tanstack/react-query';
import { useEffectEvent } from 'react';
import { watchAttempts } from '../../marketdata';
import { type LineWatch, reportNoSession, useRenewals, watchLine } from '../../marketdata/page';
import type { BrokerAccount } from '../../model';
import { useWhenChanged } from '../../model/page';
import { ipcBridge } from '../../shell/bridge/page';
import { openInteractivePipe } from './interactivePipe';
import { handleMessagesOf } from './messages';
import { useOrderStream } from './useOrderStream';
import { connectByMainProcess, connectByPage, socketRequest, type XtsOrderListener } from './xtsConnections';
import { xtsFormat } from './xtsFormat';

const LOST = 'Disconnected from Interactive server, Regenerate token or press (Ctrl + R)';

const disconnectNotice = (reason: string): string =>
  reason === 'io server disconnect' ? LOST : `${reason}, Reconnecting Interactive...`;

/** Streams the orders and trades of one XTS account. */
export const useXtsInteractiveSubscription = (account: BrokerAccount): void => {
  const cache = useQueryClient();
  const stream = useOrderStream(account, xtsFormat);

  const watched = useEffectEvent(() => ({ account, carries: 'order updates' as const }));
  const connect = useEffectEvent((watch: LineWatch) => {
    const request = socketRequest(account);
    if (!request) return reportNoSession(cache, () => watched());
    const attempts = watchAttempts();
    const listener: XtsOrderListener = {
      onJoined: () => {
        attempts.succeeded();
        watch.opened();
        void stream.joined();
      },
      onLogout: () => watch.ended(LOST),
      // If there is no reason, the program has closed the connection itself.
      onDisconnect: ({ reason }) => reason && watch.ended(disconnectNotice(reason)),
    };
    const bridge = ipcBridge();
    const disconnect = bridge
      ? connectByMainProcess(bridge, request, listener)
      : connectByPage(request, listener);
    // The client tries again by itself, but does not tell when none of its attempts has succeeded.
    attempts.begun(watch.lost);
    return () => {
      attempts.ended();
      disconnect();
    };
  });

  const session = account.token?.interactive_token;
  const renewals = useRenewals();
  // A new session needs a new connection. Without a session there is no connection to renew.
  useWhenChanged([stream, account.id, session, session && renewals], () => {
    openInteractivePipe();
    const stopHandling = handleMessagesOf(account.id, stream);
    const watch = watchLine(cache, () => watched());
    const disconnect = connect(watch);
    return () => {
      watch.end();
      disconnect();
      stopHandling();
    };
  });
};
