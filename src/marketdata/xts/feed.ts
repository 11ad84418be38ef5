import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useState } from 'react';
import { isRefusal } from '../../gateway';
import { type BrokerAccount, chunkArray, InstrumentIDs, MAX_CHUNK_SIZE, VIXInstrumentIDs } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { ipcBridge } from '../../shell/bridge/page';
import { debounce } from '../debounce';
import { createFrameBatch } from '../frameBatch';
import { onRenewal } from '../line/renewal';
import { watchLine } from '../line/watchLine';
import type { InstrumentId, XtsInstrumentRef, XtsMarketSocketRequest } from '../records';
import { useTickRoutine } from '../ticks';
import { sentInstruments, useInstrumentTokenStoreContext } from '../tokenStore';
import { forgetUnsent } from '../unsentQuotes';
import { connectByMainProcess, connectByPage, type XtsFeedListener } from './connections';
import { missingMarketKeys, useLoginAgain, useXtsAuth } from './session';
import { useSubscribeInstrumentMultiple } from './subscriptions';

const RESUBSCRIBE_DELAY = 500;

const indexIds = new Set([...Object.values(InstrumentIDs), VIXInstrumentIDs.xts].map(Number));
const isIndex = ({ exchangeInstrumentID: id }: XtsInstrumentRef): boolean => indexIds.has(id);

/** Streams the prices of an XTS primary account. Every new login connects anew, with its own token. */
export const useXtsSubscription = (): void => {
  const cache = useQueryClient();
  const { data: login, failureReason } = useXtsAuth();
  const loginAgain = useLoginAgain();
  const { primaryBroker } = useInstrumentStoreContext();
  const { current, setAccepted } = useInstrumentTokenStoreContext();
  const { mutate: subscribe } = useSubscribeInstrumentMultiple();
  const takeTicks = useEffectEvent(useTickRoutine());
  const watched = useEffectEvent(() => ({ account: primaryBroker, carries: 'prices' as const }));
  const [watch] = useState(() => watchLine(cache, () => watched()));
  useEffect(() => watch.end, [watch]);

  const resubscribe = useEffectEvent(() => {
    const { instrumentsToSubscribe, reSubscribe } = current();
    // The indices go first and alone: a session without room for a whole request takes nothing of it.
    const indices = reSubscribe.filter(isIndex);
    if (indices.length > 0) subscribe({ instruments: indices, isTradingSymbol: false });
    for (const instruments of chunkArray(instrumentsToSubscribe, MAX_CHUNK_SIZE)) {
      subscribe({ instruments, isTradingSymbol: true });
    }
    const options = reSubscribe.filter((instrument) => !isIndex(instrument));
    for (const instruments of chunkArray(options, MAX_CHUNK_SIZE)) {
      subscribe({ instruments, isTradingSymbol: false });
    }
    forgetUnsent(cache, sentInstruments(current()));
  });

  const trouble = !login && failureReason && (isRefusal(failureReason) ? 'refused' : 'lost');
  useEffect(() => {
    if (trouble) watch[trouble]();
  }, [watch, trouble]);
  const missing = missingMarketKeys(primaryBroker).join(', ');
  useEffect(() => {
    if (missing) watch.ended(`no prices, stop losses cannot act. Missing in the account: ${missing}`);
  }, [watch, missing]);
  // The session may have ended with the line, so a renewal logs in again.
  useEffect(() => onRenewal(() => void loginAgain()), [loginAgain]);

  useEffect(() => {
    const request = socketRequest(primaryBroker, login?.data.result?.token);
    if (!request) return;
    const subscriptions = debounce(() => resubscribe(), RESUBSCRIBE_DELAY);
    const frames = createFrameBatch<InstrumentId, number>((prices) => takeTicks(prices));
    const listener: XtsFeedListener = {
      onPrices: (prices) => {
        watch.pricesCame();
        frames.add(prices);
      },
      onJoined: () => {
        watch.opened();
        subscriptions.ask();
      },
      onFailure: watch.lost,
      onDisconnect: ({ reason }) => {
        // An end that was asked for has no reason.
        if (!reason) return;
        // The subscriptions end with the connection, and the next one may have no room for some of them.
        setAccepted([]);
        watch.ended(disconnectNotice(reason));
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
  }, [watch, login, primaryBroker, setAccepted]);
};

const disconnectNotice = (reason: string): string =>
  reason === 'io server disconnect'
    ? 'Disconnected from market data feed by server, Regenerate token or press (Ctrl + R)'
    : `${reason}, Reconnecting market data feed...`;

/** What opens the market socket. Undefined if something is missing without which the server refuses everybody. */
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
