import type { LoginResult } from '../../gateway/records';
import type { BrokerAccount, ProxyConfig } from '../../model/records';

export interface Credentials {
  email: string;
  password: string;
}

export interface SignUpRequest extends Credentials {
  first_name: string;
  last_name: string;
  phone_number: string;
  /** Numeric code of the state. */
  state: number | string;
  city: string;
  referral_code?: string;
}

/** The code that the service sent to an e-mail address. */
export interface EmailCode {
  email: string;
  otp: string;
}

/** A user who has forgotten the password sends an e-mailed code; any other user sends the old password. */
export type PasswordChange =
  | { email: string; otp: string; new_password: string }
  | { email: string; old_password: string; new_password: string };

/** The user's accounts after a change, or why the service refused it. */
export interface AccountListReply {
  data?: BrokerAccount[];
  isError?: boolean;
  message?: string;
}

/** A broker login together with the account it belongs to. */
export interface AccountLogin<Account = BrokerAccount> {
  data: Account;
  token_response: LoginResult;
}

/** Some fields of one account; the id says whose. */
export type AccountChange = Partial<BrokerAccount> & { id: number };

/** One-time code of an account whose session the service opens itself. */
export interface AccountTotp {
  totp: string;
  brokerId: number;
}

interface BrokerSession {
  InteractiveApiKey: string;
  InteractiveSecretKey: string;
  interactiveUserId: string;
  /** Absent for an account that is just being created. */
  id?: number;
  multiplier?: number | string;
  tag?: string;
  proxyConfig?: ProxyConfig;
  password?: '';
  totp_secret?: '';
}

export interface ZerodhaTokenRequest extends BrokerSession {
  brokerServer: 'Zerodha';
  request_token: string;
  checksum: string;
}

export interface UpstoxTokenRequest extends BrokerSession {
  /** The broker's session token. */
  access_token: string;
  InteractiveUrl: string;
  MarketUrl: string;
}

/** The request by which Upstox exchanges the code from its login page for a session. */
export interface UpstoxCodeExchange {
  code: string;
  client_id: string;
  client_secret: string;
  redirect_uri: string;
  grant_type: 'authorization_code';
}

export interface KotakOtpRequest {
  clientId: string;
  clientSecret: string;
  password: string;
  mobileNumber: string;
}

export interface KotakOtpCheck {
  otp: string;
  userId: string;
  sid: string;
  Auth: string;
  Authorization: string;
}
