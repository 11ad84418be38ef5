export interface AccountServiceSettings {
  /** Base address of the account service; its path ends in "/pavona". */
  python_server_url: string;
  /** Pass phrase with which saved logins are enciphered. */
  secretKey: string;
}
