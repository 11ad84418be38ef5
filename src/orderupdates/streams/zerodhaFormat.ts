import { BrokersAlias } from '../../model';
import { type BrokerRow, numberIn, rowsAt, textIn } from '../brokerRows';
import type { Fill, StreamFormat } from '../duties/format';
import { averageOf, completionOf, plainChange, plainOrder, replacing, sidesOf } from './rows';

const netRows = rowsAt('data', 'net');
const dayRows = rowsAt('data', 'day');

const sideAfter = (side: 'buy' | 'sell', quantity: number, amount: number, position: BrokerRow = {}) => {
  const sums = (name: string) => {
    const total = numberIn(position[`${name}_quantity`]) + quantity;
    const value = numberIn(position[`${name}_value`]) + amount;
    return {
      [`${name}_quantity`]: total,
      [`${name}_value`]: value,
      [`${name}_price`]: averageOf(value, total),
    };
  };
  const whole = sums(side);
  return { ...whole, [`${side}_m2m`]: whole[`${side}_value`]!, ...sums(`day_${side}`) };
};

const newPosition = ({ row: { tradingsymbol, exchange, instrument_token, product } }: Fill) => ({
  ...{ tradingsymbol, exchange, instrument_token, product, overnight_quantity: 0, multiplier: 1 },
  ...{ close_price: 0, last_price: 0, pnl: 0, m2m: 0, unrealised: 0, realised: 0 },
});

const positionAfter = (fill: Fill, position: BrokerRow | undefined): BrokerRow => {
  const { bought, sold, buyAmount, sellAmount } = sidesOf(fill);
  const buys = sideAfter('buy', bought, buyAmount, position);
  const sells = sideAfter('sell', sold, sellAmount, position);
  const quantity = buys.buy_quantity! - sells.sell_quantity!;
  const value = buys.buy_value! - sells.sell_value!;
  const lastPrice = numberIn(position?.last_price);
  const pnl = quantity * lastPrice - value;
  return {
    ...(position ?? newPosition(fill)),
    ...buys,
    ...sells,
    quantity,
    value,
    average_price: averageOf(value, quantity),
    ...(lastPrice !== 0 && { pnl, m2m: pnl, unrealised: pnl }),
  };
};

export const zerodhaFormat: StreamFormat = {
  readOrder: (row) => ({ ...plainOrder(BrokersAlias.Zerodha, row), isCarried: row.product === 'NRML' }),
  changeOf: plainChange,

  orderBook: rowsAt('data'),
  tradeBook: rowsAt('data'),
  tradeFields: { orderId: 'order_id', quantity: 'quantity' },
  withOrder: (orders, { row }) =>
    replacing(
      orders,
      'order_id',
      row.average_price === undefined ? row : { ...row, average_price: textIn(row.average_price) },
    ),
  fills: {
    within: completionOf,
    positions: {
      rowsOf: (body) => netRows.rowsOf(body) ?? [],
      withRows: (body, rows) => dayRows.withRows(netRows.withRows(body, rows), rows),
    },
    isPositionOf: (position, { instrumentId }) => Number(position.instrument_token) === instrumentId,
    positionAfter,
  },

  duties: { copies: 'orders', retries: 'all', tellsCancellations: 'unthrottled' },
  logging: { name: 'Zerodha', brokerType: 'Zerodha', timesOutsideOrders: true },
  refetchDelays: { orderBook: 500, positions: 500, tradeBook: 500, balance: 5000 },
  refetchesAfter: {
    order: ['orderBook', 'positions', 'tradeBook', 'balance'],
    copy: ['orderBook', 'positions', 'tradeBook', 'balance'],
  },
};
