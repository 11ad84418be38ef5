import type { BrokerAccount } from '../model/records';

/** What a broker login that started in a browser needs again on its return page. */
interface ReturningLogin {
  /** The user's token of the account service. */
  access_token: string;
  interactiveUserId: string;
  api_secret: string;
  /** Account id; absent for a new account. */
  id?: number;
  /** The account's own proxy, where it has one. */
  host?: string;
  port?: number | string;
  username?: string;
  password?: string;
}

/** Travels with the Upstox sign-in as its "state". Others see the address, so nothing in it is secret. */
export interface UpstoxLoginState {
  interactiveUserId: string;
  api_key: string;
  id?: number;
  host?: string;
  port?: number | string;
}

/** Travels with the Zerodha sign-in as its "user_params". */
export type ZerodhaUserParams = UpstoxLoginState;

/** Waits in the enciphered store while the user signs in at Upstox or Zerodha. */
export type PendingLogin = ReturningLogin;

/** Waits there while the user signs in at Kambala. */
export interface KambalaPendingLogin extends ReturningLogin {
  InteractiveUrl: string;
  MarketUrl: string;
}

/** What the credentials form edits: a new account, or one as it stands with all its other fields. */
export interface BrokerForm extends Partial<BrokerAccount> {
  /** User id or client code at the broker; it is saved as `marketUserId` or `interactiveUserId`. */
  brokerId?: string;
}
