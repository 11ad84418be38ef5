import { feedIndexIds, feedVixId } from '../../marketdata';
import type { PricedOptions } from '../../marketdata/page';
import { type BrokerAccount, BrokersAlias, deployment, tradesAtBse } from '../../model';

/** The socket is on the host of the account's web API, whatever path and scheme that was entered with. */
export const getKambalaWsUrl = ({ InteractiveUrl, MarketUrl }: BrokerAccount): string => {
  const base = InteractiveUrl || MarketUrl || deployment().gateway.kambalaUrl;
  try {
    const { protocol, host } = new URL(/^(http|ws)/.test(base) ? base : `https://${base}`);
    return `${protocol === 'http:' || protocol === 'ws:' ? 'ws:' : 'wss:'}//${host}/NorenWSAPI/`;
  } catch {
    return `wss://${hostIn(base) || hostIn(deployment().gateway.kambalaUrl)}/NorenWSAPI/`;
  }
};

const hostIn = (address: string): string => address.replace(/^(http|ws)s?:\/\//, '').replace(/\/.*/, '');

export const userOf = (account: BrokerAccount) => {
  const uid = account.interactiveUserId || account.marketUserId || account.InteractiveApiKey;
  return { uid, actid: account.client_code || uid };
};

/** On paper, the token's `access_token` belongs to the account service, and no broker may see it. */
export const loginRequest = (account: BrokerAccount): string =>
  JSON.stringify({
    t: 'a',
    ...userOf(account),
    source: 'API',
    accesstoken: account.token?.interactive_token,
  });

export const ordersRequest = (account: BrokerAccount): string => {
  const { uid, actid } = userOf(account);
  return JSON.stringify({ t: 'o', actid, uid });
};

export const pricesRequest = ({ chain, custom, positions }: PricedOptions): string => {
  const indices = Object.entries(feedIndexIds(BrokersAlias.KAMBALA)).filter(([, id]) => id);
  const keys = new Set([
    ...indices.map(([underlying, id]) => `${tradesAtBse(underlying) ? 'BSE' : 'NSE'}|${id}`),
    `NSE|${feedVixId(BrokersAlias.KAMBALA)}`,
    ...[...chain, ...custom, ...positions].map(
      ({ underlying, id }) => `${tradesAtBse(underlying) ? 'BFO' : 'NFO'}|${id}`,
    ),
  ]);
  return JSON.stringify({ t: 'l', k: [...keys].join('#') });
};
