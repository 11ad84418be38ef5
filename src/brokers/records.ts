/** What a broker login that started in a browser needs again on its return page. */
interface ReturningLogin {
  /** The user's token of the account service. */
  access_token: string;
  interactiveUserId: string;
  api_secret: string;
  /** Account id; absent for a new account. */
  id?: number;
  host: string;
  port: string;
  username: string;
  password: string;
}

/** Travels with the Upstox sign-in as its "state". */
export interface UpstoxLoginState extends ReturningLogin {
  api_key: string;
}

/** Travels with the Zerodha sign-in as its "user_params". */
export type ZerodhaUserParams = UpstoxLoginState;

/** Waits in the enciphered store while the user signs in at Kambala. */
export interface KambalaPendingLogin extends ReturningLogin {
  InteractiveUrl: string;
  MarketUrl: string;
}
