import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useMemo, useRef } from 'react';
import { type AngleOneInstrument, type BrokerAccount, deployment } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { ipcBridge } from '../../shell/bridge/page';
import { createFrameBatch } from '../frameBatch';
import { sentAnew } from '../line/priceLine';
import { reportNoSession, watchLine } from '../line/watchLine';
import type { InstrumentId } from '../records';
import { type SelectedChain, type StrikeSource, useStrikeMap } from '../strikeMap';
import { useTickRoutine } from '../ticks';
import { usePricedOptions } from '../usePricedOptions';
import {
  type AngelOneConnection,
  type AngelOneFeed,
  connectByMainProcess,
  connectByPage,
} from './angelOneConnections';
import { optionsRequest, underlyingsRequest } from './angelOneRequests';

/** The address of the feed, with the login in its query. Undefined while a part of the login is missing. */
const feedAddress = ({ id, interactiveUserId, InteractiveApiKey, token }: BrokerAccount) => {
  if (!id || !InteractiveApiKey || !token?.market_token) return undefined;
  const query = {
    clientCode: interactiveUserId ?? '',
    feedToken: token.market_token,
    apiKey: InteractiveApiKey,
  };
  return `${deployment().marketData.angelOneMarketSocketUrl}?${new URLSearchParams(query)}`;
};

const useAngleOneSubscription = (): void => {
  const cache = useQueryClient();
  const { primaryBroker: account } = useInstrumentStoreContext();
  const options = usePricedOptions();
  const request = useMemo(() => optionsRequest(options), [options]);
  const takeTicks = useEffectEvent(useTickRoutine());
  const connection = useRef<AngelOneConnection>(undefined);

  const watched = useEffectEvent(() => ({ account, carries: 'prices' as const }));
  const askForAll = useEffectEvent(() => {
    console.log('AngleOne WebSocket Connected');
    connection.current?.send(underlyingsRequest);
    if (request) connection.current?.send(request);
  });

  const url = feedAddress(account);
  useEffect(() => {
    if (!url) return reportNoSession(cache, () => watched());
    const frames = createFrameBatch<InstrumentId, number>((prices) => takeTicks(prices));
    const feed: AngelOneFeed = {
      url,
      watch: watchLine(cache, () => watched()),
      onOpen: () => askForAll(),
      onPrices: (prices) => {
        feed.watch.pricesCame();
        frames.add(prices);
      },
    };
    const bridge = ipcBridge();
    const opened = bridge ? connectByMainProcess(bridge, account.id, feed) : connectByPage(feed);
    connection.current = opened;
    return () => {
      connection.current = undefined;
      opened.close();
      frames.end();
    };
  }, [cache, account.id, url]);

  useEffect(() => {
    if (!request) return;
    connection.current?.send(request);
    // The request also ends the prices of options that it no longer names.
    sentAnew();
  }, [request]);
};

const strikes: StrikeSource<AngleOneInstrument> = {
  list: ({ angleOneInstruments }) => angleOneInstruments,
  option: (row) => ({ strike: Number(row.strikePrice), type: row.symbol.slice(-2), id: Number(row.token) }),
  reach: { CE: { below: 80, above: 80 }, PE: { below: 80, above: 80 } },
};

export const useAngleOneBroker = (chain: SelectedChain): void => {
  useAngleOneSubscription();
  useStrikeMap(strikes, chain);
};
