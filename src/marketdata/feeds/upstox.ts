import { useEffect, useRef } from 'react';
import { deployment, type UpstoxInstrument, UpstoxInstrumentIDs, VIXInstrumentIDs } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { useFeed } from '../line/useFeed';
import type { PriceBatch } from '../records';
import { type SelectedChain, type StrikeSource, useStrikeMap } from '../strikeMap';
import { type PricedOptions, usePricedOptions } from '../usePricedOptions';
import { authorizeUpstox } from './upstoxAuthorize';

const indices = ['BANKEX', 'FINNIFTY', 'SENSEX', 'NIFTY', 'BANKNIFTY', 'MIDCPNIFTY'];
const shares = ['RELIANCE', 'ADANIPORTS', 'HAL', 'HDFCBANK', 'DIXON'];
const spotKeys = [
  ...[...indices, ...shares].map((name) => UpstoxInstrumentIDs[name]),
  VIXInstrumentIDs.Upstox,
];

/** The broker takes this JSON only in a binary frame. */
const subscription = ({ chain, custom, positions }: PricedOptions) => {
  const instrumentKeys = [...spotKeys, ...[...chain, ...custom, ...positions].map(({ id }) => id)];
  const request = { guid: '8096', method: 'sub', data: { mode: 'ltpc', instrumentKeys } };
  return new TextEncoder().encode(JSON.stringify(request));
};

/** The protobuf runtime is loaded for this feed alone. */
const loadDecoder = async () => {
  try {
    const decode = (await import('./upstoxFrames')).createUpstoxDecoder();
    console.log('✅ Protobuf initialized from bundled string');
    return decode;
  } catch (error) {
    console.error('❌ Protobuf parse failed:', error);
    return undefined;
  }
};

const useUpstoxSubscription = (): void => {
  const token = useInstrumentStoreContext().primaryBroker.token?.interactive_token;
  const options = usePricedOptions();
  const decode = useRef<(frame: Uint8Array) => PriceBatch>(undefined);

  const line = useFeed({
    session: token,
    address: async () => {
      decode.current ??= await loadDecoder();
      // Without the decoder no line is opened: one whose frames cannot be read would look alive.
      if (!decode.current || !token) return undefined;
      const { upstoxMarketApiUrl } = deployment().marketData;
      return authorizeUpstox(`${upstoxMarketApiUrl}/v3/feed/market-data-feed/authorize`, token);
    },
    onOpen: ({ send }) => {
      console.log('Connected upstox');
      send(subscription(options));
    },
    pricesIn: (frame) => (typeof frame === 'string' ? [] : (decode.current?.(new Uint8Array(frame)) ?? [])),
    onClose: () => console.log('Disconnected'),
  });
  useEffect(() => line.send(subscription(options)), [line, options]);
};

const strikes: StrikeSource<UpstoxInstrument> = {
  list: ({ upstoxInstruments }) => upstoxInstruments,
  option: (row) => ({ strike: Number(row.strike_price), type: row.instrument_type, id: row.instrument_key }),
  reach: { CE: { below: 80, above: 80 }, PE: { below: 80, above: 80 } },
};

export const useUpstoxBroker = (chain: SelectedChain): void => {
  useUpstoxSubscription();
  useStrikeMap(strikes, chain);
};
