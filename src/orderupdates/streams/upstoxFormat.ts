import { BrokersAlias } from '../../model';
import { rowsAt } from '../brokerRows';
import type { StreamFormat } from '../duties/format';
import { plainChange, plainOrder } from './rows';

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
