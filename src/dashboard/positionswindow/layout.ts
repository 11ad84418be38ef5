import {
  type BrokerColumnSetting,
  type BrokerSummarySettings,
  storedBrokerColumns,
  storedBrokerSummary,
} from '../../model';
import { setLocalStorageData } from '../../model/page';

const column = (field: string, headerName: string, percent: number, { hide = false } = {}) => ({
  field,
  headerName,
  width: `${percent}%`,
  hide,
});
const hidden = { hide: true };

export const DEFAULT_BROKER_COLUMNS: BrokerColumnSetting[] = [
  column('sr', 'SR No.', 5),
  column('brokerId', 'Broker ID', 10),
  column('mtm', 'MTM', 15),
  column('avgPosValue', 'Avg Pos Value', 15),
  column('turnOver', 'Turn Over', 10),
  column('multiplier', 'Multiplier', 10),
  column('netQty', 'Net Qty', 8),
  column('sellQty', 'Sell Qty', 8),
  column('buyQty', 'Buy Qty', 8),
  column('ceQty', 'CE Qty', 8, hidden),
  column('peQty', 'PE Qty', 8, hidden),
  column('marginTotal', 'Margin Total', 10),
  column('marginAvailable', 'Margin Avail.', 10),
  column('marginUtilized', 'Margin Util.', 10),
  column('totalPosValue', 'Total Pos Value', 12, hidden),
  column('posValueCE', 'CE Pos Value', 12, hidden),
  column('posValuePE', 'PE Pos Value', 12, hidden),
  column('posValueDiff', 'CE-PE Diff (%)', 10, hidden),
  column('exit', 'Exit', 12),
];

/** Columns that can be neither hidden nor dragged. */
export const FIXED_COLUMNS = ['sr', 'brokerId', 'exit'];

const DEFAULT_BROKER_SUMMARY_SETTINGS: BrokerSummarySettings = {
  showTotalMultiplier: true,
  showNetQty: true,
  showSell: true,
  showBuy: true,
  showTotalAvgVal: true,
  showTurnOver: true,
  showTotalPosValue: false,
  showPosValueCE: false,
  showPosValuePE: false,
  showPosValueDiff: false,
};

export interface WindowLayout {
  columns: BrokerColumnSetting[];
  summary: BrokerSummarySettings;
}

export const defaultLayout: WindowLayout = {
  columns: DEFAULT_BROKER_COLUMNS,
  summary: DEFAULT_BROKER_SUMMARY_SETTINGS,
};

const parsed = ({ name }: { name: string }): unknown => JSON.parse(localStorage.getItem(name) ?? 'null');

/** The columns as the user has stored them, in his order. Columns that are not stored come last. */
export const loadBrokerColumns = (defaults = DEFAULT_BROKER_COLUMNS): BrokerColumnSetting[] => {
  try {
    const stored = parsed(storedBrokerColumns);
    if (!Array.isArray(stored)) return defaults;
    const isStored = ({ field }: BrokerColumnSetting) => stored.some((item) => item.field === field);
    return [
      ...stored.map((item) => ({ ...defaults.find(({ field }) => field === item.field), ...item })),
      ...defaults.filter((item) => !isStored(item)),
    ];
  } catch (failure) {
    console.error('Error loading saved broker columns:', failure);
    return defaults;
  }
};

export const loadBrokerSummarySettings = (): BrokerSummarySettings => {
  try {
    const stored = parsed(storedBrokerSummary);
    return { ...DEFAULT_BROKER_SUMMARY_SETTINGS, ...(stored instanceof Object && stored) };
  } catch (failure) {
    console.error('Error loading saved broker summary settings:', failure);
    return DEFAULT_BROKER_SUMMARY_SETTINGS;
  }
};

/** Stores the layout; without one, removes what is stored. */
export const storeLayout = (layout: WindowLayout | undefined): void => {
  setLocalStorageData(storedBrokerColumns, layout?.columns);
  setLocalStorageData(storedBrokerSummary, layout?.summary);
};
