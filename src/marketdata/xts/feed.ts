import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useState } from 'react';
import {
  accountLabel,
  type BrokerAccount,
  chunkArray,
  isBrokerEnableTriggredKey,
  MAX_CHUNK_SIZE,
} from '../../model';
import { useInstrumentStoreContext, useWhenChanged } from '../../model/page';
import { ipcBridge } from '../../shell/bridge/page';
import type { SocketDisconnect } from '../channels';
import { debounce } from '../debounce';
import { createFrameBatch } from '../frameBatch';
import { useRenewals } from '../line/renewal';
import { createStandingNotice } from '../line/standingNotice';
import { forgetQuotes } from '../quotes';
import type { InstrumentId, XtsMarketSocketRequest } from '../records';
import { holdPrices, useTickRoutine } from '../ticks';
import { useInstrumentTokenStoreContext } from '../tokenStore';
import { connectByMainProcess, connectByPage, type XtsFeedListener } from './connections';
import { useXtsAuth } from './session';
import { useSubscribeInstrumentMultiple } from './subscriptions';

const RESUBSCRIBE_DELAY = 500;
/** A price that nobody renews would pass for the present one when a rule comes to that strike hours later. */
const UNFED_LIFE = 2000;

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

  const forgetUnfed = useEffectEvent(() => {
    const { instrumentsToSubscribe, reSubscribe } = current();
    const ids = [
      ...reSubscribe.map(({ exchangeInstrumentID }) => exchangeInstrumentID),
      ...instrumentsToSubscribe.map(({ instrumentId }) => Number(instrumentId)),
    ];
    forgetQuotes(cache, UNFED_LIFE, new Set(ids));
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

  useWhenChanged([login, primaryBroker, notice, useRenewals()], () => {
    const request = socketRequest(primaryBroker, login?.data.result?.token);
    if (!request) return;
    const subscriptions = debounce(() => resubscribe(), RESUBSCRIBE_DELAY);
    const frames = createFrameBatch<InstrumentId, number>((prices) => takeTicks(prices));
    const forgetting = setInterval(() => forgetUnfed(), UNFED_LIFE);
    // A batch may still bring prices of the connection that was lost.
    let isLost = false;
    const listener: XtsFeedListener = {
      onPrices: (prices) => {
        if (!isLost) notice.takeDown();
        frames.add(prices);
      },
      onJoined: () => {
        if (isLost) holdPrices();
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
      clearInterval(forgetting);
      frames.end();
    };
  });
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
