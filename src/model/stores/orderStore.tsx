import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { createContext, type ReactNode, useContext } from 'react';
import { defaultFilters, InstrumentIntervals, InstrumentLotSize } from '../instruments/underlyings';
import type { PriceRuleRow } from '../records';
import { type ExpiryFilters, loadExpiryFilters } from '../storage/expiryFilters';
import { getLocalStorageData, getStoredValue, setLocalStorageData } from '../storage/storage';
import {
  storedHedgeDistance,
  storedHedgeFlag,
  storedInstrumentName,
  storedOiFlag,
  storedOrderQuantity,
} from '../storedKeys';
import { userSettingsKey } from '../user/keys';
import type { UserSettings } from '../user/records';
import { setting } from '../user/userSettings';
import { initialPriceRule } from './blankRules';
import { type Setters, useStoreValues } from './useStoreValues';

interface OrderStoreValues {
  /** Sold options are hedged. */
  hedgeFlag: boolean;
  /** The option chain shows its open-interest columns. */
  oiFlag: boolean;
  /** Points between a sold strike and its hedge. */
  hedgeDistance: number;
  /** In units, not lots. */
  orderQuantity: number;
  manualQuntity: number;
  /** For each underlying whether it is shown. An underlying that is missing here is shown. */
  instrumentFilters: Record<string, boolean>;
  expiryFilters: ExpiryFilters;
  /** The rows of the price rules form. */
  priceRules: PriceRuleRow[];
}

export interface OrderStore extends OrderStoreValues, Setters<OrderStoreValues> {}

const OrderStoreContext = createContext<OrderStore | null>(null);

const savedInstrumentFilters = (settings: UserSettings | null | undefined): Record<string, boolean> => {
  try {
    return JSON.parse(settings?.instrumentFilter || 'null') ?? defaultFilters;
  } catch {
    return defaultFilters;
  }
};

const initialValues = (cache: QueryClient): OrderStoreValues => {
  const settings = cache.getQueryData(userSettingsKey);
  const underlying = getLocalStorageData(storedInstrumentName) ?? 'NIFTY';
  const interval = InstrumentIntervals[underlying] ?? 0;
  const lot = InstrumentLotSize[underlying] ?? 0;
  return {
    hedgeFlag: getStoredValue(storedHedgeFlag) ?? setting(settings, 'is_hedge'),
    oiFlag: String(getLocalStorageData(storedOiFlag)) === 'true',
    hedgeDistance: getLocalStorageData(storedHedgeDistance) ?? interval * setting(settings, 'hedge_interval'),
    orderQuantity: getLocalStorageData(storedOrderQuantity) ?? lot * setting(settings, 'lot_multiplier'),
    manualQuntity: 20,
    instrumentFilters: savedInstrumentFilters(settings),
    expiryFilters: loadExpiryFilters(),
    priceRules: [initialPriceRule],
  };
};

/**
 * Keeps the "Hedges" switch for the next start. "Off" is stored only while the setting "Default Hedge" is on: otherwise
 * it would still hold after the trader has switched that on.
 */
export const keepHedgeFlag = (isHedged: boolean, settings: UserSettings | null | undefined): void =>
  setLocalStorageData(storedHedgeFlag, isHedged || (setting(settings, 'is_hedge') ? false : null));

/** Holds the choices of manual trading. The screens that change one also store it. */
export const OrderStoreProvider = ({ children }: { children: ReactNode }) => {
  const cache = useQueryClient();
  const store = useStoreValues(() => initialValues(cache));
  return <OrderStoreContext value={store}>{children}</OrderStoreContext>;
};

export const useOrderStoreContext = (): OrderStore => {
  const store = useContext(OrderStoreContext);
  if (!store) throw new Error('useOrderStoreContext must be used within an OrderStoreProvider');
  return store;
};
