import { replaceEqualDeep } from '@tanstack/react-query';
import type { BrokerMultiplierUpdate, BrokerWisePositions } from '../../execution';
import type { ContractExpirations, ThemeMode, UserSettings } from '../../model';
import type { PositionWindowData } from '../../shell/records';

export interface WindowState {
  theme: ThemeMode;
  accounts: BrokerWisePositions[];
  /** By place in the list, whichever account stands there. */
  expanded: boolean[];
  indexContractExpirations?: ContractExpirations;
  userSettings?: UserSettings;
}

export type WindowEvent =
  | { is: 'start' | 'live'; record: Partial<PositionWindowData> | null | undefined }
  | { is: 'toggled'; place: number }
  | { is: 'allToggled'; isExpanded: boolean }
  | { is: 'multipliersSet'; updates: BrokerMultiplierUpdate[] };

export const blankWindow: WindowState = { theme: 'dark', accounts: [], expanded: [] };

/** Every record is a new copy of everything. What is the same as before stays the same object, and is not drawn. */
const withRecord = (
  state: WindowState,
  record: Partial<PositionWindowData>,
  isStart: boolean,
): WindowState => {
  const { brokerData } = record;
  const hasList = Array.isArray(brokerData) && (brokerData.length > 0 || !isStart);
  const accounts = hasList ? brokerData : state.accounts;
  return replaceEqualDeep(state, {
    theme: record.theme || state.theme,
    accounts,
    expanded: accounts.map((_, place) => state.expanded[place] ?? (isStart && place === 0)),
    indexContractExpirations: record.indexContractExpirations ?? state.indexContractExpirations,
    userSettings: record.userSettings ?? state.userSettings,
  });
};

const withMultipliers = (account: BrokerWisePositions, updates: BrokerMultiplierUpdate[]) => {
  const { id: _id, ...multipliers } = updates.find(({ id }) => id === account.brokerId) ?? {};
  return { ...account, ...multipliers };
};

export const nextWindowState = (state: WindowState, event: WindowEvent): WindowState => {
  switch (event.is) {
    case 'start':
    case 'live':
      return event.record ? withRecord(state, event.record, event.is === 'start') : state;
    case 'toggled':
      return { ...state, expanded: state.expanded.map((flag, place) => flag !== (place === event.place)) };
    case 'allToggled':
      return { ...state, expanded: state.expanded.map(() => event.isExpanded) };
    case 'multipliersSet':
      return { ...state, accounts: state.accounts.map((account) => withMultipliers(account, event.updates)) };
  }
};
