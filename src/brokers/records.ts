import type { LoginError } from '../gateway/records';
import type { BrokerAccount } from '../model/records';
import type { AccountListReply } from '../shell/account/records';

/** What a broker login that started in a browser needs again on its return page. */
interface ReturningLogin {
  /** The user's token of the account service. */
  access_token: string;
  interactiveUserId: string;
  api_secret: string;
  tag?: string | null;
  multiplier?: number | null;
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
export interface PendingLogin extends ReturningLogin {
  brokerServer: string;
  api_key: string;
}

/** Waits in the enciphered store while the user signs in at Kambala. */
export interface KambalaPendingLogin extends ReturningLogin {
  InteractiveUrl: string;
  MarketUrl: string;
  /** The password of the account; `password` is the proxy's. */
  accountPassword?: string;
  totp_secret?: string;
}

/** An account on its way to the account service. A new one has no id. */
export type AccountDraft = Partial<BrokerAccount>;

export type SaveReply = AccountListReply | LoginError;
export type SaveAccount = (account: AccountDraft) => Promise<SaveReply>;

/** What the credentials form edits. The other fields of an account are read when it is saved. */
export interface BrokerForm extends AccountDraft {
  /** User id or client code at the broker; it is saved as `marketUserId` or `interactiveUserId`. */
  brokerId?: string;
  hasStaticIp?: boolean;
}

/** The form stands in the list of accounts, and with fewer fields on the set-up page of a newcomer. */
export type FormPlace = 'list' | 'setUp';
