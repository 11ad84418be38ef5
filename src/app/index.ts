export { markBrokerEnableTriggered } from './brokerEnablePulse';
export { isBrokerEnableTriggredKey, userDataKey, userSettingsKey } from './keys';
export { getLotAndFreezeQty } from './lotAndFreezeQty';
export type {
  AccountBootstrapData,
  SettingNumber,
  SettingQuantityCode,
  SettingSwitch,
  UserProfile,
  UserSettings,
} from './records';
export { setting, shownSettings } from './userSettings';
