import type { DeploymentSettings } from '../src/model';
import { brokerAddresses } from './brokers/accounts';
import { hostLookupPassword } from './brokers/xts';
import { instrumentKeys } from './services/instrumentFiles';
import { logToken } from './services/smallServices';

/** Settings that point every address of the program at the sandbox. */
export const sandboxSettings = (url: string, webAddress: string): DeploymentSettings => {
  const sockets = url.replace('http', 'ws');
  const { host } = new URL(url);

  const marketUrl = url + brokerAddresses.xts.market;
  const hostLookup = { marketUrl, interactiveUrl: url + brokerAddresses.xts.trading };
  const newerLookup = { marketUrl, interactiveUrl: `${url}/xts/v2/hostlookup` };
  const direct = { marketUrl, interactiveUrl: `${url}/xts/interactive` };
  const greekTokens = url + brokerAddresses.Greek.trading;

  return {
    model: {
      instrumentFolder: `${url}/instruments`,
      instrumentAccessKeyId: instrumentKeys.id,
      instrumentAccessSecret: instrumentKeys.secret,
      storeHashKey: '5A6DB0C4E1F2A3948576',
    },
    gateway: {
      upstox_hft_url: `${url}/upstox/hft/v2`,
      upstox_pos_url: `${url}/upstox/api/v2`,
      zerodha_url: `${url}/zerodha/kite`,
      angleOne_url: `${url}/angelone/rest/secure/angelbroking`,
      angelOneLoginUrl: `${url}/angelone`,
      angelOneClientIp: '192.168.1.10',
      kotakLoginUrl: `${url}/kotak`,
      kambalaUrl: `${url}/kambala`,
      ipEchoUrl: `${url}/ip`,
      hostLookupPassword,
      HOST_LOOKUP_V2_HOSTS: [`${host}/xts/v2`, `${host}/xts/totp`],
      servers: {
        'XTS-Morvel': hostLookup,
        'XTS-JainamA': hostLookup,
        'XTS-Jainam': hostLookup,
        'XTS-JainamC': hostLookup,
        'XTS-JainamD': hostLookup,
        'XTS-Junomoneta': hostLookup,
        'XTS-IBullsSecurities': hostLookup,
        'XTS-ChoiceIndia': hostLookup,
        'XTS-Parasmani': hostLookup,
        'XTS-PureBroking': hostLookup,
        'XTS-ArhamShare': hostLookup,
        'XTS-ShareIndia': hostLookup,
        'XTS-AcAgarwal': newerLookup,
        'XTS-Ajmera': newerLookup,
        'XTS-IIFL': newerLookup,
        'XTS-JMFinance': direct,
        'XTS-Investeria': direct,
        'XTS-NirmalBang': { marketUrl, interactiveUrl: `${url}/xts/totp/interactive` },
        'Multitrade-JainamC': { interactiveUrl: url + brokerAddresses.multitrade.trading },
        'Morvel-Greek': { marketUrl: url + brokerAddresses.Greek.market, interactiveUrl: greekTokens },
        'Greek-Other': { interactiveUrl: greekTokens },
        Kambala: {
          marketUrl: url + brokerAddresses.Kambala.market,
          interactiveUrl: url + brokerAddresses.Kambala.trading,
        },
      },
    },
    marketData: {
      multiTradeBroadcastUrl: `${sockets}/broadcast`,
      serverFeedUrl: `${sockets}/serverfeed`,
      priceFeedUrl: url,
      upstoxMarketApiUrl: `${url}/upstox/api`,
      kotakMarketSocketUrl: `${sockets}/apifeed`,
      angelOneMarketSocketUrl: `${sockets}/smart-stream`,
    },
    orderUpdates: {
      zerodhaTickerUrl: `${sockets}/kite-ticker`,
      upstoxOrdersApiUrl: `${url}/upstox/api/v2`,
      kotakOrderSocketUrl: `${sockets}/realtime`,
      angelOneOrderSocketUrl: `${sockets}/smart-order-update`,
    },
    account: {
      python_server_url: `${url}/pavona`,
      secretKey: 'SandboxSavedLogins0123456789012345678901',
    },
    logging: { clientToken: logToken, site: `${url}/logs` },
    shell: {
      referenceClockUrl: `${url}/time`,
      timeHelpUrl: `${url}/time`,
      updateFeedUrl: '',
      updatePublicKey: '',
      brokerLoginHosts: [],
      sandboxLoginHost: host,
    },
    app: {
      webAddress,
      brokerLoginPages: {
        zerodha: `${url}/zerodha/kite/connect/login`,
        upstox: `${url}/upstox/api/v2/login/authorization/dialog`,
        kambala: url + brokerAddresses.Kambala.market,
      },
      xShareAddress: `${url}/x`,
      xAccountHandle: '@PavonaSandbox',
      xHashtag: '#Pavona',
    },
  };
};
