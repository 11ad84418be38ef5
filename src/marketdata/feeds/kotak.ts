import { useEffect, useState } from 'react';
import { deployment, type KotakInstrument } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { useFeed } from '../line/useFeed';
import type { PriceBatch } from '../records';
import { type SelectedChain, type StrikeSource, useStrikeMap } from '../strikeMap';
import { usePricedOptions } from '../usePricedOptions';
import { parseKotakFrame } from './kotakPackets';
import { KotakTalk, kotakCredential } from './kotakTalk';

const useKotakSubscription = (): void => {
  const { primaryBroker } = useInstrumentStoreContext();
  const options = usePricedOptions();
  const [talk] = useState(() => new KotakTalk());
  const credential = kotakCredential(primaryBroker);

  const line = useFeed({
    session: credential && `${credential} ${primaryBroker.token?.interactive_token}`,
    address: () => {
      const address = deployment().marketData.kotakMarketSocketUrl;
      console.log(`[KotakSubscription Socket]: Connecting to ${address}`);
      return address;
    },
    onOpen: (opened) => {
      console.log('[KotakSubscription Socket]: Connected, authenticating...');
      talk.logIn(opened, primaryBroker);
    },
    pricesIn: (frame, from) => {
      const prices: PriceBatch = [];
      if (typeof frame === 'string') talk.handleKotakTextMessage(from, frame, options);
      else parseKotakFrame(frame, talk.dividers, (id, price) => prices.push([id, price]));
      return prices;
    },
    onClose: () => console.warn('[KotakSubscription Socket]: Closed'),
    words: {
      error: '[KotakSubscription Socket]: Error',
      badFrame: '[KotakSubscription Socket]: Error parsing packet:',
      retry: '[KotakSubscription Socket]: Attempting reconnect...',
    },
  });
  useEffect(() => talk.subscribeOptions(line, options), [talk, line, options]);
};

const strikes: StrikeSource<KotakInstrument> = {
  list: ({ kotakInstruments }) => kotakInstruments,
  option: (row) => ({
    strike: Number(row['dStrikePrice;']) / 100,
    type: row.pOptionType,
    id: Number(row.pSymbol),
  }),
  reach: { CE: { below: 10, above: 80 }, PE: { below: 80, above: 10 } },
};

export const useKotakBroker = (chain: SelectedChain): void => {
  useKotakSubscription();
  useStrikeMap(strikes, chain);
};
