import type { BrokerAccount, ProxyConfig } from '../model';
import { BrokersAlias } from '../model/records';
import { type Call, reportFailure, reportFault, reportSuccess } from './callReport';
import { FORM_TYPE, headersFor } from './headers';
import { HttpFailure } from './httpFailure';
import { maskSecrets } from './maskSecrets';
import type { ApiRequestOptions, HttpClient, HttpReply, HttpRequest } from './records';
import { parseBody } from './replyBody';
import { outside } from './surroundings';

/**
 * Sends one request and answers the reply's body. Every failure is thrown as the JSON text of an `ApiError`.
 * Nothing is retried here.
 */
export const callAPI = async <Body = unknown>(options: ApiRequestOptions): Promise<Body> => {
  const call: Call = { ...options, method: options.method ?? 'post' };
  let reply: HttpReply;
  try {
    const client = throughProxy(call.proxyConfig, 'Proxy Initialization Error:') ?? outside().http;
    reply = await client.send(wireRequest(call));
  } catch (failure) {
    throw failure instanceof HttpFailure ? reportFailure(call, failure) : reportFault(call, failure);
  }
  const body = parseBody(reply.body);
  if (!isSuccess(reply)) {
    const message = statusMessage(reply);
    throw reportFailure(call, {
      message,
      statusCode: reply.status,
      errorData: reply.body ? body : undefined,
    });
  }
  reportSuccess(call, reply.status);
  return body as Body;
};

export const isSuccess = ({ status }: HttpReply): boolean => status >= 200 && status <= 299;

export const statusMessage = ({ status }: HttpReply): string => `The server answered with status ${status}`;

/** A client that goes through the account's proxy. Nothing if the account has none, and in pages. */
export const createProxyAgent = async (
  account: Pick<BrokerAccount, 'proxyConfig'>,
): Promise<HttpClient | undefined> => throughProxy(account.proxyConfig, 'Proxy agent creation failed');

/** A proxy that cannot be set up is reported, and the request goes out directly. */
const throughProxy = (proxy: ProxyConfig | null | undefined, complaint: string): HttpClient | undefined => {
  if (!proxy?.host) return undefined;
  try {
    return outside().http.through?.(proxy);
  } catch (failure) {
    console.error(complaint, maskSecrets(failure));
    return undefined;
  }
};

const wireRequest = (call: Call): HttpRequest => {
  const { method, url, data, timeout, brokerName } = call;
  const headers = headersFor(call);
  return {
    method,
    url,
    headers,
    body: method === 'get' ? undefined : encodeBody(data, headers['Content-Type']),
    timeout,
    newConnection: brokerName === BrokersAlias.MULTITRADE,
  };
};

const encodeBody = (data: ApiRequestOptions['data'], type?: string): string | undefined => {
  if (typeof data === 'string') return data;
  if (type !== FORM_TYPE) return JSON.stringify(data);
  const form = new URLSearchParams();
  for (const [name, value] of Object.entries(data ?? {})) {
    if (value !== undefined) form.set(name, String(value));
  }
  return form.toString();
};
