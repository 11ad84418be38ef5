export { keepDoubleClicks } from './keepDoubleClicks';
export { NoticeProvider } from './notices/NoticeProvider';
export { NoticesInFooter } from './notices/NoticesInFooter';
export { notifyFailure } from './notices/notifyFailure';
export {
  keepNoticesOf,
  showNoticesOfLastPage,
  tellAfterReload,
  tellUntilClosed,
} from './notices/tellAfterReload';
export { ChildWindow } from './pieces/ChildWindow';
export { CodeInput } from './pieces/CodeInput';
export { CommonDialog } from './pieces/CommonDialog';
export { HedgeSwitch } from './pieces/HedgeSwitch';
export { InfoInlineLabel, InfoLabel } from './pieces/InfoLabel';
export { InputComponent } from './pieces/InputComponent';
export { ButtonRow, InstallerButtons } from './pieces/InstallerButtons';
export {
  AccountCard,
  AccountScreen,
  FOOTER_HEIGHT,
  FooterContainer,
  FooterContent,
  gridConfig,
  gridSelectConfig,
  gridSwitchConfig,
  StyledAppBar,
  selectMenuProps,
  TOP_BAR_HEIGHT,
  ToolLine,
} from './pieces/layout';
export { MaterialUISwitch } from './pieces/MaterialUISwitch';
export { NoDataFound } from './pieces/NoDataFound';
export { NotFound } from './pieces/NotFound';
export { OtpDialog, TOTP_LENGTH, totpServers } from './pieces/OtpDialog';
export { SupportContact } from './pieces/SupportContact';
export { a11yProps, TabPanel } from './pieces/TabPanel';
export { TimeField } from './pieces/TimeField';
export { canShare, openInBrowser, shareAddress } from './shareOnX';
export { inTheirPlaces, usePointedAt } from './stillRows';
export { takeCommaAsPoint } from './takeCommaAsPoint';
export { brand, derivativeFont, derivativeType, gray, green, orange, readable, red } from './theme/colours';
export { ThemeProviderWithContext, useThemeContext } from './theme/ThemeProviderWithContext';
export { WindowTheme } from './theme/WindowTheme';
export { useBusy } from './useBusy';
export { useEmailCode } from './useEmailCode';
export { usePush } from './usePush';
export { settingTabs, UtilityStoreProvider, useUtilityStoreContext } from './utilityStore';
