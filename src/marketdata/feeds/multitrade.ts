import { useEffect, useEffectEvent, useRef } from 'react';
import { BrokersAlias, deployment, type MultiTradeInstrument } from '../../model';
import { useInstrumentStoreContext, usePositionStories } from '../../model/page';
import { type SelectedChain, type StrikeSource, useStrikeMap } from '../strikeMap';
import { useTickRoutine } from '../ticks';
import {
  allRequests,
  type BroadcastSockets,
  openBroadcast,
  openingRequests,
  readBroadcast,
} from './multiTradeBroadcast';

/** Live accounts have one connection, paper traders share another port over five. */
const LIVE = { port: '31103', sockets: 1 };
const PAPER = { port: '31102', sockets: 5 };

/** Streams the prices of a MultiTrade primary account, and those for trading on paper without any broker. */
const useMultiTradeSubscription = (): void => {
  const { instrumentName, strikePriceMapper, customStrikePriceMapper, primaryBroker, thirdPartyBroker } =
    useInstrumentStoreContext();
  const { data: story } = usePositionStories(primaryBroker.id);
  const takeTicks = useEffectEvent(useTickRoutine());
  const sockets = useRef<BroadcastSockets>(undefined);

  const open = useEffectEvent(() => {
    const { port, sockets: count } = thirdPartyBroker === BrokersAlias.PAPERTRADE ? PAPER : LIVE;
    return openBroadcast(broadcastAddress(port), count, openingRequests(instrumentName), (frame) =>
      takeTicks(readBroadcast(frame)),
    );
  });
  useEffect(() => {
    const opened = open();
    sockets.current = opened;
    return opened.close;
  }, []);

  useEffect(() => {
    sockets.current?.ask(
      allRequests(instrumentName, strikePriceMapper, customStrikePriceMapper, story?.data ?? []),
    );
  }, [instrumentName, strikePriceMapper, customStrikePriceMapper, story]);
};

const broadcastAddress = (port: string): string => {
  const address = new URL(deployment().marketData.multiTradeBroadcastUrl);
  address.port ||= port;
  return address.href;
};

const strikes: StrikeSource<MultiTradeInstrument> = {
  list: ({ multiTradeInstruments }) => multiTradeInstruments,
  option: (row) => ({
    strike: Math.trunc(Number(row.strike_price)),
    type: row.option_type,
    id: Number(row.security_id),
  }),
  reach: { CE: { below: 100, above: 100 }, PE: { below: 100, above: 100 } },
};

export const useMultiTradeBroker = (chain: SelectedChain): void => {
  useMultiTradeSubscription();
  useStrikeMap(strikes, chain);
};
