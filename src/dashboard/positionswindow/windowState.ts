import { replaceEqualDeep } from '@tanstack/react-query';
import type { BrokerMultiplierUpdate, BrokerWisePositions } from '../../execution';
import type { ContractExpirations, ThemeMode, UserSettings } from '../../model';
import type { PositionWindowData } from '../../shell/records';
import { inTheirPlaces } from '../../ui/page';

export interface AccountRow extends BrokerWisePositions {
  /** Keeps the place of an account that has gone while the pointer is over the rows. */
  isGap?: boolean;
}

const accountPlaces = {
  idOf: ({ brokerId }: AccountRow) => brokerId,
  gapOf: (gone: AccountRow): AccountRow => ({ ...gone, isGap: true }),
};

export interface WindowState {
  theme: ThemeMode;
  accounts: AccountRow[];
  /** Whether each place in the list is open, whichever account stands there. */
  expanded: boolean[];
  indexContractExpirations?: ContractExpirations;
  userSettings?: UserSettings;
}

export type WindowEvent =
  | { is: 'start' | 'live'; record: Partial<PositionWindowData> | null | undefined; isPointedAt: boolean }
  | { is: 'toggled'; place: number }
  | { is: 'allToggled'; isExpanded: boolean }
  | { is: 'multipliersSet'; updates: BrokerMultiplierUpdate[] };

export const blankWindow: WindowState = { theme: 'dark', accounts: [], expanded: [] };

/** Every record is a new copy of everything. Parts that are equal stay the same objects, and are not drawn again. */
const withRecord = (
  state: WindowState,
  record: Partial<PositionWindowData>,
  { isStart, isPointedAt }: { isStart: boolean; isPointedAt: boolean },
): WindowState => {
  const { brokerData } = record;
  const hasList = Array.isArray(brokerData) && (brokerData.length > 0 || !isStart);
  const present = hasList ? brokerData : state.accounts;
  const accounts = isPointedAt ? inTheirPlaces(state.accounts, present, accountPlaces) : present;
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
      return event.record
        ? withRecord(state, event.record, { isStart: event.is === 'start', isPointedAt: event.isPointedAt })
        : state;
    case 'toggled':
      return { ...state, expanded: state.expanded.map((flag, place) => flag !== (place === event.place)) };
    case 'allToggled':
      return { ...state, expanded: state.expanded.map(() => event.isExpanded) };
    case 'multipliersSet':
      return { ...state, accounts: state.accounts.map((account) => withMultipliers(account, event.updates)) };
  }
};
