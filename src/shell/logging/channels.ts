/** One line on its way to a log file. */
export interface LogEntry {
  message: string;
  level: string;
}

export interface LoggingMessages {
  'log-message': [entry: LogEntry];
  'socket-message': [entry: LogEntry];
  'binary-socket-message': LogEntry[];
  'log-batch': [entries: LogEntry[]];
}

/** A call that the main process made, for the main page to log. */
interface ErrorLogEvent {
  level: 'info' | 'error';
  message: string;
  data: Record<string, unknown>;
}

export interface LoggingPushes {
  ErrorLog: [event: ErrorLogEvent];
}
