export { ContactSupportDialog } from './ContactSupportDialog';
export { Home } from './Home';
export { KambalaRedirect, UpstoxRedirect, ZerodhaRedirect } from './login/returnPages';
export { BulkMultiplierModal } from './multipliers/BulkMultiplierModal';
export {
  baseText,
  CustomMultiplierField,
  isRefusedCustom,
  isRefusedMultiplier,
  MultiplierField,
  TitledDialog,
  type Typed,
} from './multipliers/pieces';
export { TradingMultiplierCalc } from './multipliers/TradingMultiplierCalc';
export {
  type CopyMultipliers,
  type Multipliers,
  multipliersOf,
  tellWhatStays,
  withAuto,
} from './multipliers/withAuto';
export { SafeExitErrorDialog } from './SafeExitErrorDialog';
