import type { BrokerServerKey } from '../model/records';

/** Where the brokers are reached. The account service's address is the account service's own setting. */
export interface GatewaySettings {
  /** Upstox order API; its path ends in "/v2". */
  upstox_hft_url: string;
  /** Upstox API of everything else; its path ends in "/v2". */
  upstox_pos_url: string;
  zerodha_url: string;
  /** AngelOne trading API; its path ends in "/rest/secure/angelbroking". */
  angleOne_url: string;
  /** AngelOne host on which accounts log in. */
  angelOneLoginUrl: string;
  /** The private address that AngelOne's trading calls name as the client's. */
  angelOneClientIp: string;
  kotakLoginUrl: string;
  /** Kambala host of accounts that name none of their own. */
  kambalaUrl: string;
  /** Service that answers with the caller's public address. */
  ipEchoUrl: string;
  /** Password that every XTS host lookup carries. */
  hostLookupPassword: string;
  /** Hosts, some with a port, whose lookup service speaks the newer version. */
  HOST_LOOKUP_V2_HOSTS?: string[];
  /** Default addresses of the broker servers. */
  servers?: Partial<Record<BrokerServerKey, { marketUrl?: string; interactiveUrl?: string }>>;
}
