import { deployment, shortenOrderTag } from '../../model';
import { lackOfAnswer, postLogin } from '../loginCall';
import { log } from '../surroundings';
import type { AccountToLogIn, BrokerAdapter, LoginReply } from './adapter';
import { hasLimit, isAtBse, sideOf, text } from './fields';

/** Kambala: every body is the text "jData=" and its JSON, not encoded any further. */
export const kambala: BrokerAdapter = {
  wrapBody: (body) => `jData=${JSON.stringify(body)}`,

  orderBody: (order, account) => ({
    uid: userId(account),
    actid: account.client_code || userId(account),
    exch: order.exchangeSegment === 'NSEFO' ? 'NFO' : 'BFO',
    tsym: text(order.tradingSymbol),
    qty: text(order.orderQuantity, '0'),
    prc: text(order.limitPrice, '0'),
    prd: product(order.productType),
    trantype: order.orderSide === 'BUY' ? 'B' : 'S',
    prctyp: priceType(order.limitPrice),
    ret: order.timeInForce || 'DAY',
    ordersource: 'WEB',
    remarks: shortenOrderTag(order.orderUniqueIdentifier),
  }),
  placeOrder: (account) => ({
    url: `${addressAt(account.token?.interactive_url || account.InteractiveUrl)}/PlaceOrder`,
    refusal,
  }),

  modifyBody: (change, account) => ({
    uid: userId(account),
    actid: userId(account),
    exch: isAtBse(change) ? 'BFO' : 'NFO',
    tsym: text(change.tradingSymbol),
    qty: text(change.modifiedOrderQuantity, '0'),
    prc: text(change.modifiedLimitPrice, '0'),
    prd: change.modifiedOrderType === 'M' ? 'M' : product(change.modifiedProductType),
    trantype: sideOf(change),
    prctyp: priceType(change.modifiedLimitPrice),
    ret: change.modifiedTimeInForce || 'DAY',
    norenordno: text(change.appOrderID, '0'),
  }),
  modifyOrder: (account) => ({ url: `${kambalaAddress(account)}/ModifyOrder`, refusal }),
  cancelOrder: (account, orderId) => ({
    url: `${kambalaAddress(account)}/CancelOrder`,
    body: { uid: userId(account), norenordno: String(orderId) },
    refusal,
  }),

  positions: (account) => ({
    url: `${kambalaAddress(account)}/PositionBook`,
    body: { uid: userId(account), actid: userId(account) },
    // No positions and an expired session both come as a message in place of the list.
    refusal: (reply) => {
      const message = text((reply as KambalaReply | null)?.emsg);
      return Array.isArray(reply) || /no data/i.test(message) ? undefined : message;
    },
  }),
  orderBook: (account) => ({ url: `${kambalaAddress(account)}/OrderBook`, body: { uid: userId(account) } }),
  tradeBook: (account) => ({
    url: `${kambalaAddress(account)}/TradeBook`,
    body: { uid: userId(account), actid: userId(account) },
  }),
  balance: (account) => ({
    url: `${kambalaAddress(account)}/Limits`,
    body: { uid: userId(account), actid: account.client_code || userId(account) },
  }),
};

const refusal = (reply: unknown): string | undefined => {
  const { stat, emsg } = (reply || {}) as KambalaReply;
  return stat === 'Not_Ok' ? text(emsg) : undefined;
};

/** The user's id. The form of an account may keep it in either field. */
const userId = (account: AccountToLogIn): string => text(account.interactiveUserId || account.marketUserId);

/** The account's own address, else the broker's. */
export const kambalaAddress = ({ InteractiveUrl }: AccountToLogIn): string => addressAt(InteractiveUrl);

const addressAt = (url: string | undefined): string =>
  url?.replace(/\/+$/, '') || `${deployment().gateway.kambalaUrl}/NorenWClientAPI`;

/** "M" carries the position on, "I" closes it the same day. */
const product = (type: string): 'M' | 'I' => (['NRML', 'CARRYFORWARD', 'M'].includes(type) ? 'M' : 'I');

const priceType = (price: number): 'LMT' | 'MKT' => (hasLimit(price) ? 'LMT' : 'MKT');

type KambalaReply = LoginReply & {
  stat?: string;
  emsg?: string;
  access_token?: string;
  susertoken?: string;
  refresh_token?: string;
};

/** Exchanges the code from the broker's login page for a session. */
export const kambalaLogin = async (account: AccountToLogIn): Promise<LoginReply> => {
  const url = `${kambalaAddress(account)}/GenAcsTok`;
  const headers = { 'Content-Type': 'application/x-www-form-urlencoded', Accept: 'application/json' };
  const body = `jData=${JSON.stringify(account.payload ?? {})}`;
  try {
    const reply = await postLogin<KambalaReply>(account, url, headers, body);
    if (reply.stat !== 'Ok') {
      return { isError: true, message: reply.emsg || 'Kambala authentication failed', error: reply };
    }
    reply.token_Data = {
      interactive_token: reply.access_token || reply.susertoken,
      sid: reply.refresh_token,
      interactive_url: account.InteractiveUrl || kambalaAddress(account),
    };
    return reply;
  } catch (failure) {
    const { reply, message } = failure as { reply?: KambalaReply; message: string };
    log('error', 'Error logging into Kambala:', { error: message });
    return {
      isError: true,
      message: reply?.emsg || message || 'Kambala login error',
      error: reply ?? message,
      ...lackOfAnswer(failure),
    };
  }
};
