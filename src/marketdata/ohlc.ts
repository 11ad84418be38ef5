import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { callAPI } from '../gateway';
import { deployment, InstrumentIDs } from '../model';
import { useInstrumentStoreContext } from '../model/page';
import { ipcBridge } from '../shell/bridge/page';
import { feedIndexIds, feedVixId } from './feedIds';
import { ohlcKey } from './keys';
import type { InstrumentId, OhlcRecord } from './records';

/** Where the public price feed keeps each underlying, spelled as the service wants it. */
const IndexPriceFeedUrls: Record<string, string> = {
  BANKEX: '/pricefeed/notapplicable/inidicesindia/IN%3Bbkx',
  FINNIFTY: '/pricefeed/notapplicable/inidicesindia/in%3Bcnxf',
  NIFTY: '/pricefeed/notapplicable/inidicesindia/in%3BNSX',
  BANKNIFTY: '/pricefeed/notapplicable/inidicesindia/in%3Bnbx',
  SENSEX: '/pricefeed/notapplicable/inidicesindia/in%3BSEN',
  MIDCPNIFTY: '/pricefeed/notapplicable/inidicesindia/mc%3Bnmidcaps',
  RELIANCE: '/pricefeed/nse/equitycash/RI',
  HDFCBANK: '/pricefeed/nse/equitycash/HDF01',
  ADANIPORTS: '/pricefeed/nse/equitycash/MPS',
  DIXON: '/pricefeed/nse/equitycash/DT07',
  HAL: '/pricefeed/nse/equitycash/HAL',
};
const VIX_PRICE_FEED_URL = '/pricefeed/notapplicable/inidicesindia/in%3BIDXN';

/** Between two fetches the ticks keep high and low current. */
const FRESH_FOR = 9_600_000;

const fetchIndexOhlc = async (path: string): Promise<OhlcRecord> => {
  const url = deployment().marketData.priceFeedUrl + path;
  const bridge = ipcBridge();
  const body = bridge
    ? (await bridge.invoke('fetchOHLCData', url)).data
    : await callAPI<OhlcRecord>({ method: 'get', url });
  if (!body) throw new Error(`The price feed has nothing at ${path}.`);
  return body;
};

const ohlcQuery = (id: InstrumentId, path: string) => ({
  queryKey: ohlcKey(id),
  queryFn: () => fetchIndexOhlc(path),
  staleTime: FRESH_FOR,
});

/** A record is kept under the id of the feed in use, so that this feed's ticks can widen the day's range. */
const ohlcId = (brokerKind: string, underlying: string): InstrumentId | undefined =>
  feedIndexIds(brokerKind)[underlying] ?? InstrumentIDs[underlying];

/** The day's high, low and previous close of an underlying; without one, of the selected underlying. */
export const useInstrumentOhlc = (symbol?: string) => {
  const { thirdPartyBroker, instrumentName } = useInstrumentStoreContext();
  const underlying = symbol || instrumentName;
  const id = ohlcId(thirdPartyBroker, underlying);
  const path = IndexPriceFeedUrls[underlying];
  return useQuery({ ...ohlcQuery(id ?? '', path ?? ''), enabled: id !== undefined && path !== undefined });
};

/** Asks for the day of every underlying at once, so that a change of the selected one shows it immediately. */
export const usePrefetchOhlc = (brokerKind?: string): void => {
  const cache = useQueryClient();
  const { thirdPartyBroker } = useInstrumentStoreContext();
  const kind = brokerKind || thirdPartyBroker;

  useEffect(() => {
    if (!kind) return;
    for (const [underlying, path] of Object.entries(IndexPriceFeedUrls)) {
      const id = ohlcId(kind, underlying);
      if (id !== undefined) void cache.prefetchQuery(ohlcQuery(id, path));
    }
  }, [cache, kind]);
};

/** The day's high, low and previous close of India VIX. */
export const useVixOhlc = () => {
  const { thirdPartyBroker } = useInstrumentStoreContext();
  return useQuery(ohlcQuery(feedVixId(thirdPartyBroker), VIX_PRICE_FEED_URL));
};
