export interface ShellSettings {
  /** Web page whose "date" header is the reference clock. */
  referenceClockUrl: string;
  /** Page that tells how to set date, time and time zone, shown where the system's own page cannot be opened. */
  timeHelpUrl: string;
  /** Address of the JSON record that names the newest version. Empty: the program never updates itself. */
  updateFeedUrl: string;
  /** Public Ed25519 key, as PEM text, by which the signature of every update is checked. */
  updatePublicKey: string;
  /** Hosts, besides that of the login address itself, on which a broker asks for user id, password and code. */
  brokerLoginHosts?: string[];
  /** Host, with its port, of the sandbox's own login page, the only one reached without TLS. Empty elsewhere. */
  sandboxLoginHost?: string;
}
