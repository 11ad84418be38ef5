import { deployment, shortenOrderTag } from '../../model';
import { lackOfAnswer, postLogin } from '../loginCall';
import { oneTimeCode } from '../oneTimeCode';
import { log } from '../surroundings';
import type { AccountToLogIn, BrokerAdapter, LoginReply } from './adapter';
import { hasLimit, isAtBse, sideOf, text, tradingAddress } from './fields';

/** Kotak: every body goes out as one form field, "jData", that holds its JSON text. */
export const kotak: BrokerAdapter = {
  wrapBody: (body) => ({ jData: JSON.stringify(body) }),

  orderBody: (order) => ({
    am: 'NO',
    dq: '0',
    es: order.exchangeSegment === 'NSEFO' ? 'nse_fo' : 'bse_fo',
    mp: '0',
    pc: 'NRML',
    pf: 'N',
    pr: text(order.limitPrice, '0'),
    pt: hasLimit(order.limitPrice) ? 'L' : 'MKT',
    qt: text(order.orderQuantity, '1'),
    rt: 'DAY',
    tp: '0',
    ts: text(order.tradingSymbol),
    tt: order.orderSide === 'BUY' ? 'B' : 'S',
    sc: shortenOrderTag(order.orderUniqueIdentifier),
  }),
  placeOrder: (account) => ({ url: `${tradingAddress(account)}/quick/order/rule/ms/place` }),

  modifyBody: (change) => ({
    tk: text(change.instrument_token),
    mp: '0',
    pc: 'NRML',
    dd: 'NA',
    dq: '0',
    vd: 'DAY',
    ts: text(change.tradingSymbol),
    tt: sideOf(change),
    pr: text(change.modifiedLimitPrice, '0'),
    tp: '0',
    qt: text(change.modifiedOrderQuantity, '0'),
    no: text(change.appOrderID),
    es: isAtBse(change) ? 'bse_fo' : 'nse_fo',
    pt: change.modifiedOrderType === 'MARKET' ? 'MKT' : 'L',
    am: 'NO',
  }),
  modifyOrder: (account) => ({ url: `${tradingAddress(account)}/quick/order/vr/modify`, refusal }),
  cancelOrder: (account, orderId) => kotak.cancelListedOrder!(account, String(orderId)),
  cancelListedOrder: (account, orderId) => ({
    url: `${tradingAddress(account)}/quick/order/cancel`,
    body: { on: orderId, am: 'NO' },
    refusal,
  }),

  positions: (account) => ({ method: 'get', url: `${tradingAddress(account)}/quick/user/positions` }),
  orderBook: (account) => ({ method: 'get', url: `${tradingAddress(account)}/quick/user/orders` }),
  tradeBook: (account) => ({ method: 'get', url: `${tradingAddress(account)}/quick/user/trades` }),
  balance: (account) => ({
    url: `${tradingAddress(account)}/quick/user/limits`,
    body: { seg: 'ALL', exch: 'ALL', prod: 'ALL' },
  }),
};

const refusal = (reply: unknown): string | undefined => {
  const { stCode, errMsg } = (reply || {}) as { stCode?: number | string | null; errMsg?: string };
  return Number(stCode ?? 200) === 200 ? undefined : text(errMsg);
};

type KotakSession = { sid?: string; token?: string; baseUrl?: string; hsServerId?: string };
type KotakReply = LoginReply & { data?: KotakSession; message?: string; error?: { message?: string }[] };

/** Two steps: the one-time code opens a view of the account, the MPIN allows it to trade. */
export const kotakLogin = async (account: AccountToLogIn): Promise<LoginReply> => {
  const address = `${deployment().gateway.kotakLoginUrl}/login/1.0`;
  const headers = {
    accept: '*/*',
    'Content-Type': 'application/json',
    Authorization: account.InteractiveSecretKey,
    'neo-fin-key': 'neotradeapi',
  };
  try {
    const code = JSON.stringify({
      ucc: account.interactiveUserId,
      totp: oneTimeCode(text(account.totp_secret)),
      mobileNumber: mobileNumber(account),
    });
    let view: KotakReply;
    try {
      view = await postLogin<KotakReply>(account, `${address}/tradeApiLogin`, headers, code);
    } catch (failure) {
      return failedStep('Kotak Login Step Failed: ', failure);
    }
    const { sid, token } = view.data ?? {};
    if (!sid || !token) {
      const message = view.message || 'Kotak tradeApiLogin failed - No SID/Token received';
      return { success: false, isError: true, message };
    }

    const session = { ...headers, sid, Auth: token };
    const pin = JSON.stringify({ mpin: account.password });
    let reply: KotakReply;
    try {
      reply = await postLogin<KotakReply>(account, `${address}/tradeApiValidate`, session, pin);
    } catch (failure) {
      return failedStep('Kotak Validation (MPIN) Failed: ', failure);
    }
    if (!reply.data) {
      return failedStep('Kotak Validation (MPIN) Failed: ', { reply, message: 'No session received' });
    }
    reply.token_Data = {
      interactive_url: reply.data.baseUrl,
      interactive_token: reply.data.token,
      sid: reply.data.sid,
      hsServerId: reply.data.hsServerId,
    };
    return reply;
  } catch (failure) {
    log('error', 'Error validating Kotak OTP/MPIN:', { error: failure });
    return { success: false, message: 'validating OTP error', data: false, isError: true };
  }
};

/** The mobile number with the country's prefix and without leading zeros. */
const mobileNumber = ({ marketUserId }: AccountToLogIn): string => {
  if (!marketUserId) throw new Error('The account has no mobile number.');
  return marketUserId.startsWith('+91') ? marketUserId : `+91${marketUserId.replace(/^0+/, '')}`;
};

const failedStep = (lead: string, failure: unknown): LoginReply => {
  const { reply, message } = failure as { reply?: KotakReply; message: string };
  return {
    success: false,
    isError: true,
    message: reply?.error?.[0]?.message || `${lead}${reply?.message || message}`,
    error: reply ?? message,
    ...lackOfAnswer(failure),
  };
};
