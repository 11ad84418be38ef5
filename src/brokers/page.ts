export { Broker } from './Broker';
export { ContactSupportDialog } from './ContactSupportDialog';
export { Home } from './Home';
export { KambalaRedirect } from './KambalaRedirect';
export { SafeExitErrorDialog } from './SafeExitErrorDialog';
export { UpstoxRedirect } from './UpstoxRedirect';
export { ZerodhaRedirect } from './ZerodhaRedirect';
