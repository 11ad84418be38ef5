export { logError, logEvent, logInfo, logWarn } from './logEvent';
export { startLogService } from './logService';
