import { describe, expect, it } from 'vitest';
import type { BrokerAccount, BrokersAlias } from '../../../model';
import type { OrderTicket } from '../../records';
import {
  accountOf,
  CALL,
  CALL_ID,
  everyList,
  type MarketState,
  marketOf,
  primaryAccount,
  ticketOf,
} from '../../testing/market';
import { copiedSymbol } from '../../ticket';
import { decideOrders } from '../decide/decideOrders';
import { buildRequest, type ListOf } from './buildRequest';

const noList: ListOf = (broker) => ({ ...everyList(broker), bySymbol: () => undefined });

const requestFor = (
  account: Partial<BrokerAccount> & { brokerName: BrokersAlias },
  ticketFields: Partial<OrderTicket> = {},
  marketState: MarketState = {},
  lists = everyList,
) => {
  const ticket = ticketOf(ticketFields);
  const market = marketOf(marketState);
  const holder = accountOf(2, account);
  const slice = { account: holder, tradingSymbol: copiedSymbol(ticket, holder, market), quantity: 130 };
  return buildRequest(ticket, decideOrders(ticket, market), slice, account.brokerName, market, lists);
};

describe('the request of one account', () => {
  it('names the option as the broker does', () => {
    const named = (brokerName: BrokersAlias) => {
      const { exchangeInstrumentID, tradingSymbol } = requestFor({ brokerName }).request;
      return [exchangeInstrumentID, tradingSymbol];
    };
    expect(named('xts')).toEqual([CALL_ID, CALL]);
    expect(named('multitrade')).toEqual(['multitrade 40500', CALL]);
    expect(named('Upstox')).toEqual(['Upstox 40500', CALL]);
    expect(named('Greek')).toEqual(['Greek 40500', CALL]);
    for (const brokerName of ['Kambala', 'Kotak', 'AngleOne', 'Zerodha'] as const) {
      expect(named(brokerName)).toEqual([`${brokerName} 40500`, `<${CALL}>`]);
    }
  });

  it('carries what every broker needs', () => {
    const { request, logContext } = requestFor(
      { brokerName: 'xts', isClient: 1, client_code: 'C7' },
      { orderSide: 'SELL', logContext: { message: 'User Action' }, orderQuantity: 65 },
      { settings: { time_in_force: 'Ioc', open_order_type: 'Market Limit' } },
    );
    expect(request).toEqual({
      productType: 'NRML',
      timeInForce: 'IOC',
      disclosedQuantity: 0,
      clientID: 'C7',
      exchangeSegment: 'NSEFO',
      exchangeInstrumentID: CALL_ID,
      orderSide: 'SELL',
      orderUniqueIdentifier: 'PV',
      tradingSymbol: CALL,
      orderType: 'LIMIT',
      limitPrice: 90,
      stopPrice: 0,
      orderQuantity: 130,
      lotSize: 65,
    });
    expect(logContext).toEqual({
      message: 'User Action',
      qtyToOrder: 130,
      orderQuantity: 65,
      tradingSymbol: CALL,
      contractQuote: 100,
    });
  });

  it('lets a stop order wait, whatever the time in force', () => {
    const { request } = requestFor(
      { brokerName: 'xts', role: 'primary' },
      { orderType: 'SL', limitPrice: 120 },
      { settings: { time_in_force: 'IOC' } },
    );
    expect(request.timeInForce).toBe('DAY');
  });

  it.each([
    ['xts', { client_code: 'C7' }, '*****'],
    ['multitrade', { interactiveUserId: 'M1' }, 'M1'],
    ['Zerodha', { client_code: 'C7', isClient: 1 }, '*****'],
  ] as const)('client of %s with %o: %s', (brokerName, fields, clientID) => {
    expect(requestFor({ brokerName, ...fields }).request.clientID).toBe(clientID);
  });
});

describe('an option that the list of the account does not hold', () => {
  it("takes the ticket's id only from the same kind of broker and for the same strike", () => {
    const idFor = (brokerName: BrokersAlias, ticket: Partial<OrderTicket> = {}, copy_to = 0) =>
      requestFor({ brokerName, copy_to }, ticket, {}, noList).request.exchangeInstrumentID;
    expect(idFor('xts')).toBe(CALL_ID);
    expect(idFor('Kotak', { instrumentBroker: 'Kotak' })).toBe(CALL_ID);
    expect(() => idFor('Kotak')).toThrow(`${CALL} is not in the instrument list of Kotak.`);
    expect(() => idFor('xts', { instrumentBroker: 'Kotak' })).toThrow(CALL);
    expect(() => idFor('xts', { instrumentID: 0 })).toThrow(CALL);
    expect(() => idFor('xts', {}, 1)).toThrow('NIFTY 29DEC2026 CE 24550');
  });
});

describe('prices of the moment', () => {
  const marketLimit = { settings: { open_order_type: 'Market Limit' } };
  const priceFor = (...call: Parameters<typeof requestFor>) => {
    const { request, logContext } = requestFor(...call);
    const { tradingSymbol, orderType, limitPrice } = request;
    return `${tradingSymbol.split(' ').at(-1)} ${orderType} ${limitPrice} from ${logContext.contractQuote}`;
  };

  it('a shifted strike has a price of its own', () => {
    const shifted = { brokerName: 'xts', copy_to: 2 } as const;
    const quotes = { [CALL_ID]: 100, 40600: 60, 40400: 50 };
    expect(priceFor(shifted, {}, { ...marketLimit, quotes })).toBe('24600 LIMIT 66 from 60');
    const put = { tradingSymbol: 'NIFTY 29DEC2026 PE 24500' };
    expect(priceFor(shifted, put, { ...marketLimit, quotes })).toBe('24400 LIMIT 55 from 50');
    expect(priceFor(shifted, { isSingleOrder: true }, { ...marketLimit, quotes })).toBe(
      '24500 LIMIT 110 from 100',
    );
    expect(priceFor(shifted, { orderType: 'Limit', limitPrice: 80 }, { quotes })).toBe(
      '24600 LIMIT 80 from 60',
    );
    expect(priceFor({ ...shifted, brokerName: 'Upstox' }, {}, { ...marketLimit, quotes })).toBe(
      '24600 LIMIT 66 from 60',
    );
    // At the account's broker this id is the same option, in the feed it is another one.
    const ofAnother = { 'Greek 40600': 8 };
    expect(priceFor({ ...shifted, brokerName: 'Greek' }, {}, { ...marketLimit, quotes: ofAnother })).toBe(
      '24600 MARKET 0 from 0',
    );
    // Without a price the order goes to the market, and carries no limit of the other strike.
    expect(priceFor(shifted, {}, marketLimit)).toBe('24600 MARKET 0 from 100');
  });

  it("a Zerodha primary's own feed has the price", () => {
    const accounts = [primaryAccount({ brokerName: 'Zerodha' })];
    const quotes = { [CALL_ID]: 100, 'Zerodha 40500': 0.25 };
    expect(priceFor({ brokerName: 'xts' }, {}, { ...marketLimit, accounts, quotes })).toBe(
      '24500 LIMIT 0.4 from 0.25',
    );
    const noPrice = { ...marketLimit, accounts, quotes: {} };
    expect(priceFor({ brokerName: 'xts' }, {}, noPrice)).toBe('24500 MARKET 0 from 0');
    const stop = { orderType: 'SL' as const, limitPrice: 120 };
    expect(priceFor({ brokerName: 'xts' }, stop, { accounts, quotes })).toBe('24500 StopLimit 120 from 100');
  });
});
