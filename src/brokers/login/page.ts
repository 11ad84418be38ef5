export { askForCode, leaveForBroker, logFormSubmit, notifyFailedLogin, notifyRefusal } from './loginSteps';
export { useWebLogins, type WebServer } from './webLogins';
