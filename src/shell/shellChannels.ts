import type { BrokerMultiplierUpdate } from '../execution/records';
import type { MtmRange, MtmRanges } from '../rules/records';
import type {
  BrokerLoginRedirect,
  BrokerLoginRequest,
  DownloadProgress,
  IpcNotice,
  MtmChartWindowData,
  PayoffWindowData,
  PayoffWindowLiveData,
  PositionWindowData,
  PositionWindowLiveData,
  SavedLoginCommand,
  SpotWindowData,
  SpotWindowLiveData,
  SyncTimeResult,
  SystemPrivileges,
  UpdateCheckResult,
  UpdateStatus,
} from './records';

/** One account's multipliers, or those of several. */
type MultiplierChange =
  BrokerMultiplierUpdate | BrokerMultiplierUpdate[] | { data: BrokerMultiplierUpdate[] };

export interface ShellRequests {
  'is-spot-window-open': () => boolean;
  'is-position-window-open': () => boolean;
  'is-mtmhistory-window-open': () => boolean;
  'get-spot-window-data': () => SpotWindowData | null;
  'get-position-window-data': () => PositionWindowData | null;
  /** Opens one more window of the main page at this hash. */
  'open-win': (hash: string) => void;

  redirectToBrowser: (address: string) => void;
  redirectToTsBrowser: (request: string | BrokerLoginRequest) => BrokerLoginRedirect;

  /** Time of the reference clock as ISO text in UTC. */
  getServerTime: () => string;
  'get-system-privileges': () => SystemPrivileges;
  'attempt-sync-time': () => SyncTimeResult;
  'open-time-settings': () => void;

  'check-update': () => UpdateCheckResult | null;
  'start-download': () => void;
  'quit-and-install': () => void;

  'pavona-saved': (command: SavedLoginCommand) => boolean;
  /** The file's content, normally a list of `SavedLoginEntry`; null when there is none to read. */
  'get-pavona-saved': () => unknown;
  'delete-pavona-saved': (email: string) => boolean;

  /** Each account's lowest and highest MTM, on the last day on which a limit or a rule acted by it. */
  'get-mtm-ranges': () => MtmRanges;
  'keep-mtm-range': (accountId: number, range: MtmRange) => void;

  /** Content of an instrument file. */
  fetchJson: (address: string) => unknown;
  /** Keeps a good instrument file, packed, for later starts. */
  keepInstrumentFile: (address: string, content: string) => void;
  /** The kept instrument file; null when there is none. */
  keptInstrumentFile: (address: string) => string | null;
}

export interface ShellMessages {
  'open-window-b': [data: PayoffWindowData];
  'open-spot-window': [data: SpotWindowData];
  'open-position-window': [data: PositionWindowData];
  'open-mtmhistory-window': [data: MtmChartWindowData];
  'spot-window-ready': [];
  'position-window-ready': [];

  'window-b-positions': [data: PayoffWindowLiveData];
  'spot-window-data': [data: SpotWindowLiveData];
  'position-window-data': [data: PositionWindowLiveData];
  'mtmhistory-window-data': [data: MtmChartWindowData];

  'auto-reconcile-clicked': [];
  'refresh-page-clicked': [];
  'execute-exit-clicked': [accountId: number];
  'update-broker-multiplier': [change: MultiplierChange];
  'mtmhistory-window-selectedBroker': [accountId: string | number];

  'enqueue-snackbar': [notice: IpcNotice | string];
  'show-snackbar': [notice: IpcNotice | string];
  'send-notification': [notification: { title: string; message: string }];
  /** The main page has ended its start-up load. */
  removeLoading: [];
  /** Until when positions may be open whose stop losses, targets, rules or exits end with the program; 0 for none. */
  'watched-until': [time: number];
}

export interface ShellPushes {
  removeLoading: [];
  'main-process-message': [time: string];
  'deeplink-url': [link: string];
  'refresh-app': [];

  winB_theme: [data: PayoffWindowData];
  spotWindow_theme: [data: SpotWindowData];
  positionWindow: [data: PositionWindowData];
  mtmChartWindow_data: [data: MtmChartWindowData];
  'receive-in-window-b': [data: PayoffWindowLiveData];
  'receive-in-spot-window': [data: SpotWindowLiveData];
  'receive-in-position-window': [data: PositionWindowLiveData];
  'receive-in-mtmhistory-window': [data: MtmChartWindowData];

  'auto-reconcile': [];
  'refresh-page': [];
  'execute-exit': [accountId: number];
  'broker-multiplier': [change: MultiplierChange];
  'mtmhistory-selected-broker': [accountId: string | number];
  'enqueue-snackbar': [notice: IpcNotice | string];
  /** Windows also listen on this channel, but every notice arrives as "enqueue-snackbar". */
  'show-snackbar': [notice: IpcNotice | string];

  'update-status': [status: UpdateStatus];
  'download-progress': [progress: DownloadProgress];
  /** After an XTS subscription, fewer than 50 further ones are left. */
  'xts-subscription-notify': [notice: { message: string; remainingLimit: number }];
}
