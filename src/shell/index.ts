export type { OneWayChannels, Push, PushChannels, RequestChannels } from './channels';
export { type EventSocket, MAIN_PROCESS_RECONNECTION, openEventSocket } from './eventSocket';
export type {
  BrokerLoginRedirect,
  BrokerLoginRequest,
  DownloadProgress,
  IndexQuoteMap,
  IpcNotice,
  MtmChartWindowData,
  PayoffLeg,
  PayoffWindowData,
  PayoffWindowLiveData,
  PositionWindowData,
  PositionWindowLiveData,
  SavedLoginCommand,
  SavedLoginEntry,
  SpotWindowData,
  SpotWindowLiveData,
  SpotWindowSymbol,
  SyncTimeResult,
  SystemPrivileges,
  UpdateCheckResult,
  UpdateStatus,
} from './records';
