/** Addresses that the screens open. A control whose address is missing is not shown. */
export interface AppSettings {
  /** Where the same pages are served to a browser; brokers return to pages below it. */
  webAddress?: string;
  installerAddress?: string;
  termsAddress?: string;
  privacyAddress?: string;
  refundPolicyAddress?: string;
  whatsAppCommunityAddress?: string;
  telegramChannelAddress?: string;
  /** A video player that may be embedded. */
  autoDeltaTutorialAddress?: string;
  supportEmail?: string;
  supportPhone?: string;
  /** Pages on which a user signs in at the broker itself. */
  brokerLoginPages: {
    /** Path "/connect/login". */
    zerodha: string;
    /** Path "/v2/login/authorization/dialog". */
    upstox: string;
    /** Path "/OAuthlogin/authorize/oauth"; used for accounts without a market address. */
    kambala: string;
  };
  /** Address of the X network, without the path "/intent/tweet". */
  xShareAddress?: string;
  /** The account and the hashtag that end every share caption. */
  xAccountHandle?: string;
  xHashtag?: string;
}
