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
export { type Multipliers, multipliersOf, TradingMultiplierCalc } from './multipliers/TradingMultiplierCalc';
export { SafeExitErrorDialog } from './SafeExitErrorDialog';
