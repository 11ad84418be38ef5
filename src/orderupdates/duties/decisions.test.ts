import { describe, expect, it } from 'vitest';
import type { BrokerAccount } from '../../model';
import { positionsFormats } from '../positions/table';
import { xtsFormat } from '../streams/xtsFormat';
import { chasePrice } from './chase';
import { withFill, withTrade } from './fills';
import { decideFollowUp } from './followUp';
import type { Fill, ReportedOrder } from './format';
import { decideRetry } from './retries';

const CALL = 'NIFTY 18AUG2026 CE 24500';

const orderOf = (fields: Partial<ReportedOrder>) =>
  ({ id: '1', tag: 'PV', reason: '', tradingSymbol: CALL, ...fields }) as ReportedOrder;

describe('an order that its broker has ended', () => {
  const again = (tag: string, afterMs: number) => ({ tag, afterMs });
  const notice = { notice: `Order rejected for ${CALL}, reason: no margin` };

  it.each([
    ['PV', 'rejected', 'no margin', {}, again('PV R1', 1000)],
    ['PV R1', 'rejected', 'no margin', {}, again('PV R2', 1000)],
    ['PV R2', 'rejected', 'no margin', {}, notice],
    ['PV', 'rejected', 'no margin', { retryOrder: 0 }, notice],
    ['PV PC 24500', 'rejected', 'no margin', {}, again('PV PC 24500 R1', 1000)],
    ['', 'rejected', 'no margin', {}, again('PV R1', 1000)],
    ['PV PA 24500 R2', 'cancelled', 'RMS: Self Trade', {}, again('PV PA 24500 R3', 0)],
    ['PV R5', 'cancelled', 'self trade', {}, undefined],
    ['PV', 'cancelled', 'by the user', {}, undefined],
  ] as const)('%s, %s for "%s"', (tag, state, reason, settings, retry) => {
    expect(decideRetry(orderOf({ tag, state, reason }), settings)).toEqual(retry);
  });

  it('is not placed again when it was to wait for its stop price', () => {
    const order = orderOf({ tag: '', state: 'rejected', reason: 'no margin', stopPrice: 80 });
    expect(decideRetry(order, {})).toEqual(notice);
  });
});

describe('the order that a fill asks for', () => {
  const account = { id: 7 } as BrokerAccount;
  const followUp = (tag: string, side: Fill['side'], tradingSymbol = CALL) =>
    decideFollowUp({ tag, side, tradingSymbol, quantity: 75 } as Fill, account);

  it.each([
    ['PV SLA2', 'BUY', 'CE', 'sell', 24_600],
    ['PV SLA2', 'SELL', 'CE', 'buy', 24_600],
    ['PV SLA2', 'BUY', 'PE', 'sell', 24_400],
    ['PV SLC1', 'BUY', 'CE', 'sell', 24_450],
  ] as const)('%s, %s %s: %s %i', (tag, side, type, flow, strikePrice) => {
    const tradingSymbol = `NIFTY 18AUG2026 ${type} ${strikePrice}`;
    const order = followUp(tag, side, `NIFTY 18AUG2026 ${type} 24500`);
    expect(order).toMatchObject({ [flow]: { strikePrice, type, tradingSymbol } });
  });

  it('sells at a price rule’s strike, on the account of the fill alone', () => {
    for (const side of ['BUY', 'SELL'] as const) {
      expect(followUp('PV PC 24400', side)).toMatchObject({
        sell: {
          tradingSymbol: 'NIFTY 18AUG2026 CE 24400',
          orderQuantity: 75,
          isSingleOrder: true,
          interactiveBroker: account,
        },
      });
    }
  });

  it.each(['', 'PV', 'PV SL', 'PV R1'])('there is none for the tag "%s"', (tag) => {
    expect(followUp(tag, 'BUY')).toBeUndefined();
  });
});

it.each([
  ['BUY', 100, 104, 114.4],
  ['BUY', 100, 96, 110],
  ['SELL', 100, 96, 86.4],
  ['SELL', 100, 0, 90],
  ['SELL', 0.05, 0, 0.05],
] as const)('a %s order at %d follows a market of %d to %d', (side, limitPrice, lastPrice, price) => {
  expect(chasePrice({ side, limitPrice }, lastPrice)).toBe(price);
});

it('puts the last trade of an order in the place of the earlier ones', () => {
  const trade = (AppOrderID: unknown, ExecutionID: string) => ({ AppOrderID, ExecutionID });
  const body = { result: [trade(500, 'a'), trade(501, 'b')] };
  const after = withTrade(body, xtsFormat.readFill(trade('500', 'c')), xtsFormat);
  expect(after).toEqual({ result: [trade('500', 'c'), trade(501, 'b')] });
});

it('adds fills to the positions as the broker would', () => {
  const fill = (OrderSide: string, LastTradedQuantity: number, LastTradedPrice: string) =>
    xtsFormat.readFill({ TradingSymbol: CALL, OrderSide, LastTradedQuantity, LastTradedPrice });
  const fills = [fill('Buy', 50, '100'), fill('SELL', 50, '110')];
  const other = { TradingSymbol: 'other' };
  const body = { type: 'success', result: { positionList: [other] } };
  const after = fills.reduce<unknown>(
    (held, each) => withFill(held, each, positionsFormats.xts, xtsFormat),
    body,
  );
  expect(after).toEqual({
    type: 'success',
    result: {
      positionList: [
        other,
        expect.objectContaining({
          OpenBuyQuantity: 50,
          OpenSellQuantity: 50,
          BuyAmount: '5000.0000',
          SellAmount: '5500.0000',
          BuyAveragePrice: 100,
          SellAveragePrice: 110,
          Quantity: 0,
          NetValue: '500.0000',
        }),
      ],
    },
  });
});
