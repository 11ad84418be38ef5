/** The hosted log service. Without a token and an address no line leaves the machine. */
export interface LoggingSettings {
  clientToken: string;
  /** Address that takes the log lines. */
  site: string;
}
