import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useState } from 'react';
import {
  accountLabel,
  type BrokerAccount,
  chunkArray,
  isBrokerEnableTriggredKey,
  MAX_CHUNK_SIZE,
} from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { ipcBridge } from '../../shell/bridge/page';
import type { SocketDisconnect } from '../channels';
import { debounce } from '../debounce';
import { createFrameBatch } from '../frameBatch';
import { createStandingNotice } from '../line/standingNotice';
import type { InstrumentId, XtsMarketSocketRequest } from '../records';
import { useTickRoutine } from '../ticks';
import { useInstrumentTokenStoreContext } from '../tokenStore';
import { connectByMainProcess, connectByPage, type XtsFeedListener } from './connections';
import { useXtsAuth } from './session';
import { useSubscribeInstrumentMultiple } from './subscriptions';

const RESUBSCRIBE_DELAY = 500;

/** Streams the prices of an XTS primary account. Every new login connects anew, with its own token. */
export const useXtsSubscription = (): void => {
  const cache = useQueryClient();
  const { data: login } = useXtsAuth();
  const { primaryBroker } = useInstrumentStoreContext();
  const { current } = useInstrumentTokenStoreContext();
  const { mutate: subscribe } = useSubscribeInstrumentMultiple();
  const takeTicks = useEffectEvent(useTickRoutine());
  const [notice] = useState(createStandingNotice);
  useEffect(() => notice.takeDown, [notice]);

  const resubscribe = useEffectEvent(() => {
    const { instrumentsToSubscribe, reSubscribe } = current();
    for (const instruments of chunkArray(instrumentsToSubscribe, MAX_CHUNK_SIZE)) {
      subscribe({ instruments, isTradingSymbol: true });
    }
    for (const instruments of chunkArray(reSubscribe, MAX_CHUNK_SIZE)) {
      subscribe({ instruments, isTradingSymbol: false });
    }
  });

  const reportDisconnect = useEffectEvent(({ reason }: SocketDisconnect) => {
    // Changing accounts ends connections, and an end that was asked for has no reason.
    if (!reason || cache.getQueryData(isBrokerEnableTriggredKey)) return;
    const message =
      reason === 'io server disconnect'
        ? 'Disconnected from market data feed by server, Regenerate token or press (Ctrl + R)'
        : `${reason}, Reconnecting market data feed...`;
    notice.show(message, accountLabel(primaryBroker) || 'XTS');
  });

  useEffect(() => {
    const request = socketRequest(primaryBroker, login?.data.result?.token);
    if (!request) return;
    const subscriptions = debounce(() => resubscribe(), RESUBSCRIBE_DELAY);
    const frames = createFrameBatch<InstrumentId, number>((prices) => takeTicks(prices));
    // A batch may still bring prices of the connection that was lost.
    let isLost = false;
    const listener: XtsFeedListener = {
      onPrices: (prices) => {
        if (!isLost) notice.takeDown();
        frames.add(prices);
      },
      onJoined: () => {
        isLost = false;
        subscriptions.ask();
      },
      onDisconnect: (event) => {
        if (event.reason) isLost = true;
        reportDisconnect(event);
      },
    };
    const bridge = ipcBridge();
    const disconnect = bridge
      ? connectByMainProcess(bridge, request, listener)
      : connectByPage(request, listener);
    return () => {
      disconnect();
      subscriptions.cancel();
      frames.end();
    };
  }, [login, primaryBroker, notice]);
};

/** Nothing while something is missing without which the server lets nobody in. */
const socketRequest = (
  { MarketUrl, marketUserId, isBinaryUpdated, isBinaryV4 }: BrokerAccount,
  token: string | undefined,
): XtsMarketSocketRequest | undefined =>
  token && MarketUrl && marketUserId
    ? {
        marketUrl: MarketUrl,
        data: { token, userID: marketUserId, publishFormat: 'JSON', broadcastMode: 'Full' },
        broker: { isBinaryUpdated, isBinaryV4 },
      }
    : undefined;
