import { useEffect } from 'react';
import { BrokersAlias } from '../model';
import { useInstrumentStoreContext } from '../model/page';
import { ipcBridge } from '../shell/bridge/page';
import { useAtmKeeper } from './atm/useAtmValues';
import { useAngleOneBroker } from './feeds/angelOne';
import { useGreekBroker } from './feeds/greek';
import { useKambalaBroker } from './feeds/kambala';
import { useKotakBroker } from './feeds/kotak';
import { useMultiTradeBroker } from './feeds/multitrade';
import { useUpstoxBroker } from './feeds/upstox';
import { useXtsBroker } from './feeds/xts';
import { useZerodhaBroker } from './feeds/zerodha';
import type { BrokerInstruments, SelectedChain } from './strikeMap';

/** Runs a broker's price stream and keeps the strike map of the selected contract. */
type MarketDataBundle = (chain: SelectedChain) => void;

const brokerHookMap: Record<BrokersAlias, MarketDataBundle> = {
  [BrokersAlias.XTS]: useXtsBroker,
  [BrokersAlias.MULTITRADE]: useMultiTradeBroker,
  [BrokersAlias.UPSTOX]: useUpstoxBroker,
  [BrokersAlias.PAPERTRADE]: useMultiTradeBroker,
  [BrokersAlias.KOTAK]: useKotakBroker,
  [BrokersAlias.ANGLEONE]: useAngleOneBroker,
  [BrokersAlias.Zerodha]: useZerodhaBroker,
  [BrokersAlias.GREEK]: useGreekBroker,
  [BrokersAlias.KAMBALA]: useKambalaBroker,
};

/** The main process keeps its sockets when the page is loaded again, as it is for a new primary. */
const endOtherFeeds = (kind: BrokersAlias): void => {
  if (kind !== BrokersAlias.XTS) void ipcBridge()?.invoke('dcXtsMarket');
  if (kind !== BrokersAlias.ANGLEONE) void ipcBridge()?.invoke('dcwsAngleOneMarket');
};

/** Streams the market data of the primary account. Shows nothing. */
export const BrokerMarketSubscription = (instruments: BrokerInstruments) => {
  const { primaryBroker, instrumentName, instrumentExpiry, displayRowMultiplier } =
    useInstrumentStoreContext();
  useEffect(() => endOtherFeeds(primaryBroker.brokerName), [primaryBroker.brokerName]);
  const bundle = brokerHookMap[primaryBroker.brokerName];
  if (!bundle) return null;
  const chain = { ...instruments, instrumentName, instrumentExpiry, displayRowMultiplier };
  // Another account ends the feed of the one before and begins its own.
  const key = `${primaryBroker.brokerName} ${primaryBroker.id}`;
  return <MarketData key={key} useBundle={bundle} chain={chain} />;
};

const MarketData = ({ useBundle, chain }: { useBundle: MarketDataBundle; chain: SelectedChain }) => {
  useAtmKeeper();
  useBundle(chain);
  return null;
};
