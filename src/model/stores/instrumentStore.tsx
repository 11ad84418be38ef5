import { type QueryClient, replaceEqualDeep, useQueryClient } from '@tanstack/react-query';
import { createContext, type ReactNode, useContext, useEffect, useLayoutEffect, useMemo } from 'react';
import { usePositionStories } from '../cache/cacheQueries';
import { filterExpiredContracts } from '../instruments/contracts';
import { followInstruments } from '../instruments/followInstruments';
import {
  brokerAccountsKey,
  indexContractExpirationsKey,
  navInsDataKey,
  primaryBrokerKey,
  xtsMarketSessionKey,
} from '../keys';
import type {
  BrokerAccount,
  BrokersAlias,
  ContractExpirations,
  InstrumentId,
  TradingSymbol,
} from '../records';
import { getLocalStorageData, getUserData } from '../storage/storage';
import {
  storedDefaultRule,
  storedDisplayRowMultiplier,
  storedInstrumentExpiry,
  storedInstrumentName,
  storedStrategyGroup,
} from '../storedKeys';
import { userSettingsKey } from '../user/keys';
import { isOn } from '../user/settingValues';
import { chooseExpiry, choosePrimaryBroker, followPrimaryBroker } from './instrumentSelection';
import { getOpenOptionPositions } from './openPositions';
import { type Setters, useStoreValues } from './useStoreValues';

interface InstrumentStoreValues {
  /** The selected underlying. */
  instrumentName: string;
  /** `expiry` of the selected contract. */
  instrumentExpiry: string;
  indexContractExpirations: ContractExpirations;
  /** ATM strike of the selected underlying; 0 while unknown. */
  atmPrice: number;
  /** The strike nearest the index when `atmPrice` was found; 0 while unknown. */
  initialAtmPrice: number;
  /** The primary broker's ids of the options in the chain, by strike and type: "24500CE". */
  strikePriceMapper: Map<string, InstrumentId>;
  /** Options outside the chain whose prices are needed as well. */
  customStrikePriceMapper: Map<TradingSymbol, InstrumentId>;
  /** XTS addresses of the primary account. */
  marketUrl: string;
  interactiveUrl: string;
  /** Rows of the option chain on each side of the ATM strike. */
  displayRowMultiplier: number;
  /** The dashboard's strategy tab. */
  strategyGroup: string;
  /** The rules panel's tab. */
  defaultRule: string;
  /** The account whose feed drives the market data. */
  primaryBroker: BrokerAccount;
  /** The account whose positions the grids show. */
  positionBroker: BrokerAccount;
  /** The kind of the primary's broker. Prices are kept under this broker's instrument ids. */
  thirdPartyBroker: BrokersAlias;
  /** Paper-trading mode. */
  isPaperTrade: boolean;
  isMTMShow: boolean;
}

export interface InstrumentStore extends InstrumentStoreValues, Setters<InstrumentStoreValues> {
  readonly isDealer: boolean;
}

const InstrumentStoreContext = createContext<InstrumentStore | null>(null);

const initialValues = (cache: QueryClient): InstrumentStoreValues => {
  const isPaperTrade = isOn(cache.getQueryData(userSettingsKey)?.isPaperMode);
  const accounts = cache.getQueryData(brokerAccountsKey)?.data;
  const primaryBroker = choosePrimaryBroker(accounts, isPaperTrade, getUserData().access_token);
  const session = cache.getQueryData(xtsMarketSessionKey);
  return {
    instrumentName: getLocalStorageData(storedInstrumentName) ?? 'NIFTY',
    instrumentExpiry: '',
    indexContractExpirations: {},
    atmPrice: 0,
    initialAtmPrice: 0,
    strikePriceMapper: new Map(),
    customStrikePriceMapper: new Map(),
    marketUrl: session?.market_url ?? '',
    interactiveUrl: session?.interactive_url ?? '',
    displayRowMultiplier: getLocalStorageData(storedDisplayRowMultiplier) ?? 10,
    strategyGroup: getLocalStorageData(storedStrategyGroup) ?? 'straddle',
    defaultRule: getLocalStorageData(storedDefaultRule) ?? 'rolling',
    primaryBroker,
    positionBroker: followPrimaryBroker(undefined, primaryBroker),
    thirdPartyBroker: primaryBroker.brokerName,
    isPaperTrade,
    isMTMShow: true,
  };
};

/** Forgets strikes and ids when the contract changes: the new one's options would be priced and placed wrongly. */
const forgetOldContract = (
  next: InstrumentStoreValues,
  present: InstrumentStoreValues,
): InstrumentStoreValues =>
  next.instrumentName === present.instrumentName && next.instrumentExpiry === present.instrumentExpiry
    ? next
    : { ...next, atmPrice: 0, initialAtmPrice: 0, strikePriceMapper: new Map() };

const EXPIRY_LOOK_MS = 5000;

/**
 * Holds what the page trades and on which accounts. What code outside the screens needs of that is also written to the
 * cache, before the effects of any screen run.
 */
export const InstrumentStoreProvider = ({ children }: { children: ReactNode }) => {
  const cache = useQueryClient();
  const values = useStoreValues(() => initialValues(cache), forgetOldContract);
  const { primaryBroker, setPositionBroker, atmPrice, instrumentExpiry, instrumentName } = values;
  const { indexContractExpirations, setIndexContractExpirations, setInstrumentExpiry } = values;

  useLayoutEffect(() => {
    const isStillPrimary = cache.getQueryData(primaryBrokerKey)?.id === primaryBroker.id;
    const accounts = isStillPrimary ? cache.getQueryData(brokerAccountsKey)?.data : undefined;
    cache.setQueryData(primaryBrokerKey, primaryBroker);
    setPositionBroker((shown) => followPrimaryBroker(shown, primaryBroker, accounts));
  }, [cache, primaryBroker, setPositionBroker]);

  useLayoutEffect(() => {
    cache.setQueryData(navInsDataKey, {
      atmPrice: atmPrice || null,
      instrumentExpiry: instrumentExpiry || null,
      instrumentName,
    });
  }, [cache, atmPrice, instrumentExpiry, instrumentName]);

  useEffect(() => {
    const take = (contracts: ContractExpirations) => {
      setIndexContractExpirations(contracts);
      cache.setQueryData(indexContractExpirationsKey, contracts);
    };
    const dropExpired = () => {
      const listed = cache.getQueryData(indexContractExpirationsKey);
      const live = listed && replaceEqualDeep(listed, filterExpiredContracts(listed));
      if (live && live !== listed) take(live);
    };
    const stopFollowing = followInstruments((lists) => take(lists.indexContractExpirations));
    // The page may still be open when a contract expires.
    const timer = setInterval(dropExpired, EXPIRY_LOOK_MS);
    return () => {
      stopFollowing();
      clearInterval(timer);
    };
  }, [cache, setIndexContractExpirations]);

  useEffect(() => {
    const contracts = indexContractExpirations[instrumentName];
    if (!contracts) return;
    const stored = getLocalStorageData(storedInstrumentExpiry);
    setInstrumentExpiry((present) => chooseExpiry(contracts, stored, present));
  }, [indexContractExpirations, instrumentName, setInstrumentExpiry]);

  const store = useMemo(
    () => ({ ...values, isDealer: isOn(primaryBroker.isDealer) }),
    [values, primaryBroker],
  );
  return <InstrumentStoreContext value={store}>{children}</InstrumentStoreContext>;
};

export const useInstrumentStoreContext = (): InstrumentStore => {
  const store = useContext(InstrumentStoreContext);
  if (!store) throw new Error('useInstrumentStoreContext must be used within an InstrumentStoreProvider');
  return store;
};

/** The primary account's open legs of the selected contract. A hook, despite its name. */
export const getOpenStrangle = (shortsOnly = false) => {
  const { primaryBroker, instrumentName, instrumentExpiry } = useInstrumentStoreContext();
  const { data } = usePositionStories(primaryBroker.id);
  return getOpenOptionPositions(data?.data ?? [], instrumentName, instrumentExpiry, shortsOnly);
};
