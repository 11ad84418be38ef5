export type { OneWayChannels, Push, PushChannels, RequestChannels } from './channels';
export { type EventSocket, MAIN_PROCESS_RECONNECTION, openEventSocket } from './eventSocket';
export type {
  BrokerLoginRequest,
  DownloadProgress,
  PayoffLeg,
  SpotWindowData,
  SpotWindowLiveData,
  SyncTimeResult,
  SystemPrivileges,
} from './records';
export { withReload } from './reloads';
