import type { BrokerWisePositions } from '../execution/records';
import type { AtmValues, OhlcRecord } from '../marketdata';
import type {
  ContractExpiration,
  IndexMetricsSample,
  MtmPoint,
  NoticeVariant,
  ShownAccount,
} from '../model/records';
import type { ThemeMode, UserSettings } from '../model/user/records';

/** Start data of the payoff window: the open legs, or the legs of a custom order. */
export interface PayoffWindowData {
  theme: ThemeMode;
  /** Name of the underlying. */
  instrument: string;
  /** Last price per underlying, 0 when unknown. */
  instrumentQuotes: Record<string, number>;
  positions?: PayoffLeg[];
  customOrders?: PayoffLeg[];
}

/** What the payoff window hears on every changed tick. */
export type PayoffWindowLiveData = Required<Pick<PayoffWindowData, 'positions' | 'instrumentQuotes'>>;

/** Spot price and day data per underlying. */
export type IndexQuoteMap = Record<string, { quote: number; ohlCData?: OhlcRecord }>;

export type SpotWindowSymbol = 'NIFTY' | 'BANKNIFTY' | 'SENSEX';

export interface SpotWindowData {
  theme: ThemeMode;
  atmValues: AtmValues;
  instrumentQuotes: IndexQuoteMap;
  /** 0 the spot table, 1 the straddle chart. */
  initialTab?: number;
  selectedSymbol?: SpotWindowSymbol;
  /** The window stays above the others unless this is false. */
  alwaysOnTop?: boolean;
}

export interface SpotWindowLiveData {
  atmValues: AtmValues;
  /** Today's samples; a list that has not changed is left out. */
  indexMetrics: Partial<Record<SpotWindowSymbol, IndexMetricsSample[]>>;
  instrumentQuotes: IndexQuoteMap;
}

export interface PositionWindowData {
  theme: ThemeMode;
  brokerData: BrokerWisePositions[];
  /** Contracts per underlying. */
  indexContractExpirations?: Record<string, ContractExpiration[]>;
  userSettings?: UserSettings | null;
  /** The window stays above the others unless this is false. */
  alwaysOnTop?: boolean;
}

export interface PositionWindowLiveData
  extends Partial<Pick<PositionWindowData, 'brokerData' | 'indexContractExpirations' | 'userSettings'>> {
  /** Why stops cannot act now, as the standing notice of the main page says it; empty while all is well. */
  standingNotice?: string;
}

/** The data with which the MTM history window starts, and also what it hears later. */
export interface MtmChartWindowData {
  theme: ThemeMode;
  /** The account whose history is shown. */
  primaryBroker?: ShownAccount;
  brokerData?: { data: ShownAccount[] };
  /** Today's points of that account that are not stored yet. */
  data?: MtmPoint[];
  /** The points that were stored last. */
  backupData?: MtmPoint[];
}

/** A notice on its way from one window to another. */
export interface IpcNotice {
  message: string;
  options: {
    variant: NoticeVariant;
    /** Id of the notice in the window that raised it. */
    key: string | number;
    /** Label of the account that the notice is about. */
    brokerId?: string;
    /** False on a notice of the main process: no window has stored it yet. */
    fromIpc?: false;
  };
}

/** A broker's login page and, where known, what to fill into its fields. */
export interface BrokerLoginRequest {
  url: string;
  userId?: string;
  password?: string;
  /** A one-time code, or the secret that makes it. */
  otp?: string;
}

/** What a broker's return address carried in its query, and the address itself. */
export interface BrokerLoginRedirect {
  code?: string;
  state?: string;
  request_token?: string;
  user_params?: string;
  url: string;
}

export interface SystemPrivileges {
  isWindows: boolean;
  isAdmin: boolean;
}

export interface SyncTimeResult {
  ok: boolean;
  message: string;
}

export type UpdateStatus =
  | { message: string; error?: string }
  | { update: true; version: string; newVersion: string }
  | { update: false };

/** Sizes in bytes. */
export interface DownloadProgress {
  percent: number;
  transferred: number;
  total: number;
  bytesPerSecond: number;
}

/** What a check for updates found, or why there was none. */
export type UpdateCheckResult =
  { version: string; newVersion?: string } | { message: string; error?: string };

/** One remembered login; its data is enciphered by the login screen. */
export interface SavedLoginEntry {
  email: string;
  data: string;
  /** Time of the last save, in milliseconds since 1970. */
  updatedAt: number;
}

/** Saves or deletes one login. Any other value is written to the file as it is. */
export type SavedLoginCommand =
  { action: 'save'; email: string; data: string } | { action: 'delete'; email: string };

/** One option leg of a payoff; the side comes from `action`, never from the quantity. */
export interface PayoffLeg {
  /** Price per unit paid or received, in rupees. */
  premium: number;
  strikePrice: number;
  /** In units, not lots; positive. */
  qty: number;
  type: 'CE' | 'PE';
  action: 'Buy' | 'Sell';
  instrumentName: string;
}
