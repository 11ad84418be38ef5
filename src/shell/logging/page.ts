export { logError, logInfo, logWarn } from './logEvent';
export { startLogService } from './logService';
