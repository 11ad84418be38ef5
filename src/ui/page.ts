export { NoticeProvider } from './notices/NoticeProvider';
export { notifyFailure } from './notices/notifyFailure';
export { CommonDialog } from './pieces/CommonDialog';
export { HedgeSwitch } from './pieces/HedgeSwitch';
export { InfoInlineLabel, InfoLabel } from './pieces/InfoLabel';
export { InputComponent } from './pieces/InputComponent';
export {
  AccountCard,
  AccountScreen,
  FooterContainer,
  FooterContent,
  gridConfig,
  gridSelectConfig,
  gridSwitchConfig,
  StyledAppBar,
  selectMenuProps,
} from './pieces/layout';
export { MaterialUISwitch } from './pieces/MaterialUISwitch';
export { NoDataFound } from './pieces/NoDataFound';
export { NotFound } from './pieces/NotFound';
export { SupportContact } from './pieces/SupportContact';
export { a11yProps, TabPanel } from './pieces/TabPanel';
export { getAppTheme } from './theme/appTheme';
export { brand, derivativeFont, derivativeType, gray, green, orange, readable, red } from './theme/colours';
export { getPaletteTheme } from './theme/palette';
export { ThemeProviderWithContext, useThemeContext } from './theme/ThemeProviderWithContext';
export { useEmailCode } from './useEmailCode';
export { usePush } from './usePush';
export { settingTabs, type UtilityStore, UtilityStoreProvider, useUtilityStoreContext } from './utilityStore';
