import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useRef } from 'react';
import { BrokersAlias, deployment, type MultiTradeInstrument } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { watchLine } from '../line/watchLine';
import { type SelectedChain, type StrikeSource, useStrikeMap } from '../strikeMap';
import { usePricedOptions } from '../usePricedOptions';
import { useWholeMoves } from '../wholeMoves';
import { allRequests, type BroadcastSockets, openBroadcast, openingRequests } from './multiTradeBroadcast';

/** Live accounts have one connection, paper traders share another port over five. */
const LIVE = { port: '31103', sockets: 1 };
const PAPER = { port: '31102', sockets: 5 };

/** Streams the prices of a MultiTrade primary account, and those for trading on paper without any broker. */
const useMultiTradeSubscription = (): void => {
  const cache = useQueryClient();
  const { instrumentName, primaryBroker, thirdPartyBroker } = useInstrumentStoreContext();
  const options = usePricedOptions();
  const takePrices = useWholeMoves();
  const sockets = useRef<BroadcastSockets>(undefined);

  const open = useEffectEvent(() => {
    const { port, sockets: count } = thirdPartyBroker === BrokersAlias.PAPERTRADE ? PAPER : LIVE;
    return openBroadcast({
      address: broadcastAddress(port),
      count,
      opening: openingRequests(instrumentName),
      watch: watchLine(cache, () => ({ account: primaryBroker, carries: 'prices' })),
      onPrices: takePrices,
    });
  });
  useEffect(() => {
    const opened = open();
    sockets.current = opened;
    return opened.close;
  }, []);

  useEffect(() => sockets.current?.ask(allRequests(options)), [options]);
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
