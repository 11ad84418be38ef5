import { BrokersAlias } from '../../model';
import { type BrokerRow, rowsAt } from '../brokerRows';
import type { Fill, StreamFormat } from '../duties/format';
import { addedUp } from '../positions/upstox';
import { completionOf, orNone, plainChange, plainOrder, sidesOf } from './rows';

const positionOf = (fill: Fill): BrokerRow => {
  const { bought, sold } = sidesOf(fill);
  return {
    instrument_token: fill.row.instrument_token,
    exchange: fill.row.exchange,
    quantity: bought - sold,
    day_buy_quantity: bought,
    day_sell_quantity: sold,
    buy_price: bought && fill.price,
    sell_price: sold && fill.price,
  };
};

export const upstoxFormat: StreamFormat = {
  readOrder: (row) => ({
    ...plainOrder(BrokersAlias.UPSTOX, row),
    isCarried: true,
    // The one notice of this stream names the option after the reason.
    shownSymbol: '',
  }),
  changeOf: (order) => ({ ...plainChange(order), modifiedOrderQuantity: order.quantity }),

  orderBook: rowsAt('data'),
  tradeBook: rowsAt('data'),
  tradeFields: { orderId: 'order_id', quantity: 'quantity' },
  // The positions are also read after each order, but that may fail, and a new sale would have no stop loss.
  fills: {
    // Without its price, a position would seem to have made or lost its whole value.
    within: (order, known) => (order.averagePrice > 0 ? completionOf(order, known) : undefined),
    positions: orNone(rowsAt('data')),
    isPositionOf: (position, { row }) => position.instrument_token === row.instrument_token,
    positionAfter: (fill, position) => (position ? addedUp(position, positionOf(fill)) : positionOf(fill)),
  },

  duties: {
    tellsEveryRejection: 'unthrottled',
    ignoresEndedOrders: true,
    rearmsPriceRules: true,
    chasesPartFills: true,
  },
  logging: { name: 'Upstox', brokerType: 'upstox' },
  refetchDelays: { orderBook: 200, positions: 200, tradeBook: 500, balance: 5000 },
  refetchesAfter: { order: ['orderBook', 'positions', 'tradeBook', 'balance'], position: ['positions'] },
};
