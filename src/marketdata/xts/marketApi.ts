import { callAPI } from '../../gateway';
import { ipcBridge } from '../../shell/bridge/page';
import type { XtsMarketCall } from '../channels';
import type { XtsInstrumentRef, XtsMarketLoginReply, XtsQuotesReply, XtsSubscriptionReply } from '../records';

/** What lets a call into the market API: the session's token and the address of the primary account's API. */
export interface XtsMarketAccess {
  token: string;
  marketUrl: string;
}

/** A last price as the quotes call tells it. */
interface XtsQuote {
  ExchangeInstrumentID: number;
  LastTradedPrice?: number | string;
}

export const loginAtXts = async (
  marketUrl: string,
  appKey: string,
  secretKey: string,
): Promise<{ data: XtsMarketLoginReply }> => {
  const url = `${marketUrl}/auth/login`;
  const bridge = ipcBridge();
  if (bridge) return bridge.invoke('authenticateXts', { url, appKey, secretKey });
  return { data: await callAPI({ url, data: { appKey, secretKey, source: 'WebAPI' } }) };
};

export const subscribeAtXts = async (
  { token, marketUrl }: XtsMarketAccess,
  instruments: XtsInstrumentRef[],
): Promise<{ data: XtsSubscriptionReply }> => {
  const call = {
    reqPayload: { instruments, xtsMessageCode: 1501 as const },
    authToken: token,
    marketUrl: `${marketUrl}/instruments/subscription`,
  };
  return ipcBridge()?.invoke('fetchXtSubscribeInstrument', call) ?? post(call);
};

export const quotesFromXts = async (
  { token, marketUrl }: XtsMarketAccess,
  instruments: XtsInstrumentRef[],
): Promise<{ data: XtsQuotesReply }> => {
  const call = {
    reqPayload: { instruments, xtsMessageCode: 1512 as const, publishFormat: 'JSON' as const },
    authToken: token,
    marketUrl: `${marketUrl}/instruments/quotes`,
  };
  return ipcBridge()?.invoke('fetchXtsQuotes', call) ?? post(call);
};

const post = async <Reply>({
  reqPayload,
  authToken,
  marketUrl,
}: XtsMarketCall<object>): Promise<{ data: Reply }> => ({
  data: await callAPI<Reply>({ url: marketUrl, data: reqPayload, authToken }),
});

/** The quotes of a reply. Throws if the reply has none. */
export const readQuotes = ({ result }: XtsQuotesReply): XtsQuote[] => {
  if (!result?.listQuotes) throw new Error('The XTS server has answered without quotes.');
  return result.listQuotes.map((text) => JSON.parse(text));
};
