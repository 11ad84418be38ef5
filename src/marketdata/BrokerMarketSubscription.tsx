import { BrokersAlias } from '../model';
import { useInstrumentStoreContext } from '../model/page';
import { useAtmKeeper } from './atm/useAtmValues';
import { useGreekBroker } from './feeds/greek';
import { useKambalaBroker } from './feeds/kambala';
import { useMultiTradeBroker } from './feeds/multitrade';
import { useXtsBroker } from './feeds/xts';
import { useZerodhaBroker } from './feeds/zerodha';
import type { BrokerInstruments, SelectedChain } from './strikeMap';

/** Runs a broker's price stream and keeps the strike map of the selected contract. */
type MarketDataBundle = (chain: SelectedChain) => void;

const brokerHookMap: Partial<Record<BrokersAlias, MarketDataBundle>> = {
  [BrokersAlias.XTS]: useXtsBroker,
  [BrokersAlias.MULTITRADE]: useMultiTradeBroker,
  [BrokersAlias.PAPERTRADE]: useMultiTradeBroker,
  [BrokersAlias.Zerodha]: useZerodhaBroker,
  [BrokersAlias.GREEK]: useGreekBroker,
  [BrokersAlias.KAMBALA]: useKambalaBroker,
};

/** Streams the market data of the primary account. Shows nothing. */
export const BrokerMarketSubscription = (instruments: BrokerInstruments) => {
  const { primaryBroker, instrumentName, instrumentExpiry, displayRowMultiplier } =
    useInstrumentStoreContext();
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
