import { createContext, type ReactNode, useContext } from 'react';
import { type Setters, useStoreValues } from '../model/page';

/** Tabs of the settings drawer. */
export const settingTabs = { setting: 0, profile: 1, broker: 2, support: 3 } as const;

interface UtilityStoreValues {
  /** The settings drawer is open. */
  openSetting: boolean;
  settingTab: number;
  /** A strip below the top bar moves the dashboard down. */
  showStrip: boolean;
}

interface UtilityStore extends UtilityStoreValues, Setters<UtilityStoreValues> {}

const UtilityStoreContext = createContext<UtilityStore | null>(null);

export const UtilityStoreProvider = ({ children }: { children: ReactNode }) => {
  const store = useStoreValues<UtilityStoreValues>(() => ({
    openSetting: false,
    settingTab: settingTabs.setting,
    showStrip: false,
  }));
  return <UtilityStoreContext value={store}>{children}</UtilityStoreContext>;
};

export const useUtilityStoreContext = (): UtilityStore => {
  const store = useContext(UtilityStoreContext);
  if (!store) throw new Error('useUtilityStoreContext must be used within a UtilityStoreProvider');
  return store;
};
