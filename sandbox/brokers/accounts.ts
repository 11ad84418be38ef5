import type {
  BrokerAccount,
  BrokerServerKey,
  BrokersAlias,
  LiveBrokerKind,
  TokenData,
} from '../../src/model';
import type { TradingAccount } from '../exchange/tradingAccount';
import { angelOneFeedToken } from './angelOne';
import type { World } from './broker';
import { kotakSessionId } from './kotak';

/** The server at which the sandbox's clients of each broker are. */
const servers: Record<LiveBrokerKind, BrokerServerKey> = {
  xts: 'XTS-Morvel',
  multitrade: 'Multitrade-JainamC',
  Upstox: 'Upstox',
  Kotak: 'Kotak',
  AngleOne: 'AngleOne',
  Zerodha: 'Zerodha',
  Greek: 'Morvel-Greek',
  Kambala: 'Kambala',
};

/** Below the sandbox's own address: where each broker takes trades and where it gives prices. */
export const brokerAddresses = {
  xts: { trading: '/xts/hostlookup', market: '/xtsmarket' },
  multitrade: { trading: '/multitrade', market: '/multitrade' },
  Upstox: { trading: '/upstox/hft/v2', market: '/upstox/api/v3/feed/market-data-feed/authorize' },
  Kotak: { trading: '', market: '' },
  AngleOne: { trading: '', market: '' },
  Zerodha: { trading: '', market: '' },
  Greek: { trading: '/greek/tokens', market: '/greek/server' },
  Kambala: { trading: '/kambala/NorenWClientAPI', market: '/kambala/OAuthlogin/authorize/oauth' },
};

const isKnown = (broker: BrokersAlias): broker is keyof typeof servers => broker in servers;

/** Logs a client in and gives the session as the program keeps it. */
export const openTokens = ({ exchange, url, greekPorts }: World, account: TradingAccount): TokenData => {
  const { token } = exchange.login(account);
  const { InteractiveApiKey } = account.credentials;
  const furtherToken = () => exchange.openSession(account).token;
  switch (account.broker) {
    case 'xts':
      return { interactive_url: `${url}/xts/interactive`, interactive_token: token };
    case 'multitrade':
      return { interactive_url: `${url}/multitrade`, interactive_token: `${InteractiveApiKey}:${token}` };
    case 'Kotak':
      return {
        interactive_url: `${url}/kotak/trade`,
        interactive_token: token,
        sid: kotakSessionId(token),
        hsServerId: 'server1',
      };
    case 'AngleOne':
      return { interactive_token: token, sid: furtherToken(), market_token: angelOneFeedToken(token) };
    case 'Zerodha':
      return { interactive_token: `token ${InteractiveApiKey}:${token}`, market_token: furtherToken() };
    case 'Greek': {
      const gscid = account.clientCode;
      const session = {
        sessionId: `session-${gscid}`,
        gscid,
        gcid: `gcid-${gscid}`,
        ...greekPorts,
        cCategory: '1',
      };
      return {
        interactive_url: url + brokerAddresses.Greek.trading,
        interactive_token: token,
        extra_data: JSON.stringify(session),
      };
    }
    case 'Kambala':
      return {
        interactive_url: url + brokerAddresses.Kambala.trading,
        interactive_token: token,
        sid: furtherToken(),
      };
    default:
      return { interactive_token: token };
  }
};

/** The record with which the program knows a client of the sandbox's brokers, without a session. */
export const brokerAccount = (url: string, account: TradingAccount, id: number): BrokerAccount => {
  if (!isKnown(account.broker)) throw new Error(`No broker serves ${account.broker}.`);
  const { trading, market } = brokerAddresses[account.broker];
  return {
    id,
    brokerServer: servers[account.broker],
    brokerName: account.broker,
    tag: null,
    InteractiveUrl: trading && url + trading,
    MarketUrl: market && url + market,
    ...account.credentials,
    client_code_list: [account.clientCode],
    isDealer: Number(account.isDealer),
    isClient: 0,
    isDealerClient: 0,
    isInvestorClient: Number(!account.isDealer),
    isDirectCopy: false,
    copyTradeStatus: 1,
    multiplier: 1,
    nifty_multiplier: null,
    sensex_multiplier: null,
    copy_to: 0,
    rate_limit: null,
    sl: null,
    target: null,
    token: null,
  };
};
