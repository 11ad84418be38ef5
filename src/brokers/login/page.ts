export { askForCode, leaveForBroker, logFormSubmit, notifyFailedLogin, notifyRefusal } from './loginSteps';
export { useWebLogins } from './webLogins';
