import { deployment } from '../model/deployment';
import { BrokersAlias } from '../model/records';
import type { ApiRequestOptions, HttpRequest } from './records';

const JSON_TYPE = 'application/json';
export const FORM_TYPE = 'application/x-www-form-urlencoded';
const TEXT_TYPE = 'text/plain';

const defaultHeaders = {
  'Content-Type': JSON_TYPE,
  'Cache-Control': 'no-store, no-cache, must-revalidate',
  Pragma: 'no-cache',
  Expires: '0',
  websiteCode: 'user',
};

const bearer = (token: string | undefined) => token && `Bearer ${token}`;

type BrokerHeaders = (token: string | undefined, options: ApiRequestOptions) => HttpRequest['headers'];

const defaultsSuffice: BrokerHeaders = () => ({});

/** The headers that each broker wants besides the default ones, or in place of them. */
const brokerHeaders: Record<BrokersAlias, BrokerHeaders> = {
  [BrokersAlias.XTS]: defaultsSuffice,
  [BrokersAlias.PAPERTRADE]: defaultsSuffice,
  [BrokersAlias.KOTAK]: (token, { sid }) => ({
    'Content-Type': FORM_TYPE,
    sid,
    Auth: token,
    'neo-fin-key': 'neotradeapi',
  }),
  [BrokersAlias.MULTITRADE]: (token) => ({
    'Content-Type': FORM_TYPE,
    authorization: token,
    'Api-Version': '3',
  }),
  [BrokersAlias.Zerodha]: (token) => ({
    'Content-Type': FORM_TYPE,
    authorization: token,
    'X-Kite-Version': '3',
  }),
  [BrokersAlias.UPSTOX]: (token) => ({ authorization: bearer(token) }),
  [BrokersAlias.ANGLEONE]: (token, { sid }) => {
    const { angelOneClientIp } = deployment().gateway;
    return {
      authorization: bearer(token),
      'X-UserType': 'USER',
      'X-SourceID': 'WEB',
      'X-PrivateKey': sid,
      'X-ClientLocalIP': angelOneClientIp,
      'X-ClientPublicIP': angelOneClientIp,
      'X-MACAddress': '02:00:00:00:00:00',
    };
  },
  [BrokersAlias.GREEK]: (token, { data }) => ({
    'Content-Type': typeof data === 'string' ? TEXT_TYPE : JSON_TYPE,
    authorization: token,
  }),
  [BrokersAlias.KAMBALA]: (token) => ({ 'Content-Type': TEXT_TYPE, authorization: bearer(token) }),
};

export const headersFor = (options: ApiRequestOptions): HttpRequest['headers'] => {
  const { authToken, isBearer, brokerName } = options;
  const token = authToken || undefined;
  return {
    ...defaultHeaders,
    authorization: isBearer ? bearer(token) : token,
    ...(brokerName && brokerHeaders[brokerName](token, options)),
  };
};
