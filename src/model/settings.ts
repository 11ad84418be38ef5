export interface ModelSettings {
  /** Folder of the nine instrument files, without a closing slash. */
  instrumentFolder: string;
  /** Sent with every request for an instrument file. */
  instrumentAccessKeyId: string;
  instrumentAccessSecret: string;
  /** Goes into the key of the enciphered store; 20 hexadecimal digits. */
  storeHashKey: string;
}
