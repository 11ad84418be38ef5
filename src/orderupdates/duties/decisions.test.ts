import { describe, expect, it } from 'vitest';
import type { BrokerAccount } from '../../model';
import { xtsFormat } from '../streams/xtsFormat';
import { chasePrice } from './chase';
import { decideFollowUp } from './followUp';
import type { Fill, ReportedOrder } from './format';
import { decideAftermath } from './retries';

const CALL = 'NIFTY 18AUG2026 CE 24500';

const orderOf = (fields: Partial<ReportedOrder>) =>
  ({ id: '1', tag: 'PV', reason: '', shownSymbol: CALL, ...fields }) as ReportedOrder;

describe('an order that its broker has ended', () => {
  const again = (tag: string, afterMs: number) => ({ retry: { tag, afterMs } });
  const notice = { notice: { text: `Order rejected for ${CALL}, reason: no margin`, telling: 'throttled' } };

  it.each([
    ['PV', 'rejected', 'no margin', {}, again('PV R1', 1000)],
    ['PV R1', 'rejected', 'no margin', {}, again('PV R2', 1000)],
    ['PV R2', 'rejected', 'no margin', {}, notice],
    ['PV', 'rejected', 'no margin', { retryOrder: 0 }, notice],
    ['PV PC 24500', 'rejected', 'no margin', {}, again('PV PC 24500 R1', 1000)],
    ['', 'rejected', 'no margin', {}, again('PV R1', 1000)],
    ['PV PA 24500 R2', 'cancelled', 'RMS: Self Trade', {}, again('PV PA 24500 R3', 0)],
    ['PV R5', 'cancelled', 'self trade', {}, {}],
    ['PV', 'cancelled', 'by the user', {}, {}],
  ] as const)('%s, %s for "%s"', (tag, state, reason, settings, retry) => {
    expect(decideAftermath(orderOf({ tag, state, reason }), xtsFormat.duties, settings)).toEqual(retry);
  });

  it('is not placed again when it was to wait for its stop price', () => {
    const order = orderOf({ tag: '', state: 'rejected', reason: 'no margin', stopPrice: 80 });
    expect(decideAftermath(order, xtsFormat.duties, {})).toEqual(notice);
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
  ] as const)('%s, %s %s: %s %i', (tag, side, type, flow, strike) => {
    const tradingSymbol = `NIFTY 18AUG2026 ${type} ${strike}`;
    const order = followUp(tag, side, `NIFTY 18AUG2026 ${type} 24500`);
    expect(order).toMatchObject({ [flow]: { tradingSymbol } });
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

  it('sells on a family account at the strike that it holds in place of the primary’s', () => {
    const sale = (more: object) =>
      decideFollowUp(
        { tag: 'PV PC 24400', side: 'BUY', tradingSymbol: CALL, quantity: 75 } as Fill,
        { copy_to: 1, ...more } as BrokerAccount,
      );
    expect(sale({})).toMatchObject({ sell: { tradingSymbol: 'NIFTY 18AUG2026 CE 24450' } });
    expect(sale({ role: 'primary' })).toMatchObject({ sell: { tradingSymbol: 'NIFTY 18AUG2026 CE 24400' } });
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
  const { read, withTrade } = xtsFormat.fills!;
  const after = withTrade!([trade(500, 'a'), trade(501, 'b')], read!(trade('500', 'c')), false);
  expect(after).toEqual([trade('500', 'c'), trade(501, 'b')]);
});
