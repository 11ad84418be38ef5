import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useEffectEvent } from 'react';
import { reportNoSession, useRenewals } from '../../marketdata/page';
import { type BrokerAccount, isBrokerEnableTriggredKey, streamAccountLabel } from '../../model';
import { useWhenChanged } from '../../model/page';
import { ipcBridge } from '../../shell/bridge/page';
import type { InteractiveDisconnect } from '../channels';
import { doubtSession } from '../sessionWatch';
import { openInteractivePipe } from './interactivePipe';
import { handleMessagesOf } from './messages';
import { useOrderStream } from './useOrderStream';
import { connectByMainProcess, connectByPage, socketRequest, type XtsOrderListener } from './xtsConnections';
import { xtsFormat } from './xtsFormat';

const LOST = 'Disconnected from Interactive server, Regenerate token or press (Ctrl + R)';

/** Streams the orders and trades of one XTS account. */
export const useXtsInteractiveSubscription = (account: BrokerAccount): void => {
  const cache = useQueryClient();
  const stream = useOrderStream(account, xtsFormat);

  const notify = useEffectEvent((text: string) => {
    doubtSession(account.id);
    // The user is changing his accounts, which ends connections without a fault.
    if (cache.getQueryData(isBrokerEnableTriggredKey)) return;
    const user = account.interactiveUserId || account.marketUserId;
    enqueueSnackbar(`${user}, ${text}`, { variant: 'error', brokerId: streamAccountLabel(account) });
  });
  const reportDisconnect = useEffectEvent(({ reason }: InteractiveDisconnect) => {
    // Without a reason the program has closed the connection itself.
    if (reason) notify(reason === 'io server disconnect' ? LOST : `${reason}, Reconnecting Interactive...`);
  });
  const connect = useEffectEvent((listener: XtsOrderListener) => {
    const request = socketRequest(account);
    const bridge = ipcBridge();
    if (!request) return reportNoSession(cache, () => ({ account, carries: 'order updates' }));
    return bridge ? connectByMainProcess(bridge, request, listener) : connectByPage(request, listener);
  });

  const session = account.token?.interactive_token;
  const renewals = useRenewals();
  // Another session needs another connection. Without one there is none to open anew.
  useWhenChanged([stream, account.id, session, session && renewals], () => {
    openInteractivePipe();
    const stopHandling = handleMessagesOf(account.id, stream);
    const disconnect = connect({
      onJoined: () => void stream.joined(),
      onLogout: () => notify(LOST),
      onDisconnect: (event) => reportDisconnect(event),
    });
    return () => {
      disconnect();
      stopHandling();
    };
  });
};
