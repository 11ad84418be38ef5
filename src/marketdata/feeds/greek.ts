import { useEffect } from 'react';
import { type GreekInstrument, readSymbol } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { useFeed } from '../line/useFeed';
import { type SelectedChain, type StrikeSource, useStrikeMap } from '../strikeMap';
import { usePricedOptions } from '../usePricedOptions';
import { greekPrices, greekSubscriptions } from './greekBroadcast';
import { greekAddress, greekLogin } from './greekSocket';

const useGreekSubscription = (): void => {
  const { primaryBroker: account } = useInstrumentStoreContext();
  const options = usePricedOptions();
  const { MarketUrl, token } = account;

  const line = useFeed({
    session: MarketUrl && JSON.stringify([MarketUrl, token?.interactive_token, token?.extra_data]),
    address: () => greekAddress(account, 'Apollo_Port'),
    onOpen: ({ send }) => {
      for (const request of [greekLogin(account), ...greekSubscriptions(account, options)]) send(request);
    },
    pricesIn: (frame) => greekPrices(account, frame),
  });
  useEffect(() => {
    if (line.isOpen()) for (const request of greekSubscriptions(account, options)) line.send(request);
  }, [line, account, options]);
};

const strikes: StrikeSource<GreekInstrument> = {
  list: ({ greekInstruments }) => greekInstruments,
  option: (row) => {
    const { strike, type = '' } = readSymbol(row.Description);
    return { strike, type, id: Number(row.ExchangeToken) };
  },
  reach: { CE: { below: 10, above: 70 }, PE: { below: 70, above: 10 } },
};

export const useGreekBroker = (chain: SelectedChain): void => {
  useGreekSubscription();
  useStrikeMap(strikes, chain);
};

/** Kambala lists its options as Greek does. */
export const kambalaStrikes: StrikeSource<GreekInstrument> = {
  ...strikes,
  list: ({ kambalaInstruments }) => kambalaInstruments,
};
