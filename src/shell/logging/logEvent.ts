import { maskSecrets } from '../../gateway';
import { getStoredEmail } from '../../model/page';
import { fileLogger, inDesktop } from '../bridge/page';
import type { LogEntry } from './channels';
import { type LogLevel, sendToLogService } from './logService';

const FLUSH_DELAY_MS = 500;

let pending: LogEntry[] = [];
let isFlushPending = false;

/** Logs one line, to the log service and to the log file. Never throws, and no secret gets through. */
const logEvent = (message: string, context: object = {}, level: LogLevel = 'info'): void => {
  try {
    const email = getStoredEmail();
    const text = email ? `${message} [User: ${email}]` : message;
    const masked = maskSecrets(context);
    sendToLogService(level, text, masked);
    if (!inDesktop()) return;
    pending.push({ message: `[${text}] : ${JSON.stringify(masked)}`, level });
    scheduleLogBatchFlush();
  } catch (failure) {
    console.error('Error in logEvent:', failure);
  }
};

export const logInfo = (message: string, context?: object): void => logEvent(message, context, 'info');
export const logWarn = (message: string, context?: object): void => logEvent(message, context, 'warn');
export const logError = (message: string, context?: object): void => logEvent(message, context, 'error');

const scheduleLogBatchFlush = (): void => {
  if (isFlushPending) return;
  isFlushPending = true;
  setTimeout(flush, FLUSH_DELAY_MS);
};

const flush = (): void => {
  isFlushPending = false;
  if (pending.length === 0) return;
  const entries = pending;
  pending = [];
  fileLogger()?.logBatch(entries);
};

// Otherwise the last lines of a page would be lost, also the one about the press that reloads it.
globalThis.addEventListener?.('beforeunload', flush);
