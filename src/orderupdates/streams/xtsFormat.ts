import { type BrokerRow, numberIn, rowsAt, textIn } from '../brokerRows';
import type { Fill, ReportedOrder, StreamFormat } from '../duties/format';
import { restOf, sideIn, stateIn } from './rows';

const fillId = (row: BrokerRow): string => textIn(row.ExecutionID);

const readOrder = (row: BrokerRow): ReportedOrder => ({
  row,
  id: textIn(row.AppOrderID),
  changeId: textIn(row.AppOrderID),
  tag: textIn(row.OrderUniqueIdentifier),
  status: textIn(row.OrderStatus),
  state: stateIn(row.OrderStatus),
  reason: textIn(row.CancelRejectReason),
  isCarried: row.ProductType === 'NRML',
  tradingSymbol: textIn(row.TradingSymbol),
  shownSymbol: textIn(row.TradingSymbol),
  brokerSymbol: textIn(row.TradingSymbol),
  instrumentId: Number(row.ExchangeInstrumentID),
  side: sideIn(row.OrderSide),
  quantity: numberIn(row.OrderQuantity),
  unfilled: restOf(stateIn(row.OrderStatus), {
    quantity: row.OrderQuantity,
    filled: row.CumulativeQuantity,
    rest: row.LeavesQuantity,
  }),
  limitPrice: numberIn(row.OrderPrice),
  averagePrice: numberIn(row.OrderAverageTradedPrice),
  stopPrice: row.OrderType === 'StopLimit' ? numberIn(row.OrderStopPrice) : 0,
  type: textIn(row.OrderType),
  placedAt: textIn(row.OrderGeneratedDateTime),
});

const positionAfter = ({ row, side, quantity, price }: Fill, position: BrokerRow | undefined): BrokerRow => {
  const isBuy = side === 'BUY';
  const bought = numberIn(position?.OpenBuyQuantity) + (isBuy ? quantity : 0);
  const sold = numberIn(position?.OpenSellQuantity) + (isBuy ? 0 : quantity);
  const buyAmount = numberIn(position?.BuyAmount) + (isBuy ? quantity * price : 0);
  const sellAmount = numberIn(position?.SellAmount) + (isBuy ? 0 : quantity * price);
  return {
    TradingSymbol: row.TradingSymbol,
    ExchangeSegment: row.ExchangeSegment,
    ExchangeInstrumentId: row.ExchangeInstrumentID,
    ProductType: row.ProductType,
    NetAmount: 0,
    ...position,
    OpenBuyQuantity: bought,
    OpenSellQuantity: sold,
    BuyAmount: buyAmount.toFixed(4),
    SellAmount: sellAmount.toFixed(4),
    BuyAveragePrice: bought && buyAmount / bought,
    SellAveragePrice: sold && sellAmount / sold,
    Quantity: bought - sold,
    NetValue: (sellAmount - buyAmount).toFixed(4),
  };
};

export const xtsFormat: StreamFormat = {
  readOrder,
  changeOf: ({ row, id, tag, unfilled, limitPrice }) => ({
    appOrderID: id,
    modifiedProductType: textIn(row.ProductType),
    modifiedOrderType: textIn(row.OrderType),
    modifiedOrderQuantity: unfilled,
    modifiedLimitPrice: limitPrice,
    modifiedStopPrice: numberIn(row.OrderStopPrice),
    modifiedTimeInForce: textIn(row.TimeInForce),
    modifiedDisclosedQuantity: 0,
    orderUniqueIdentifier: tag,
  }),

  orderBook: rowsAt('result'),
  tradeBook: rowsAt('result'),
  tradeFields: { orderId: 'AppOrderID', quantity: 'LastTradedQuantity' },
  fills: {
    read: (row) => ({
      ...readOrder(row),
      id: fillId(row),
      quantity: numberIn(row.LastTradedQuantity),
      price: numberIn(row.LastTradedPrice),
    }),
    idOf: fillId,
    positions: rowsAt('result', 'positionList'),
    isPositionOf: (position, { tradingSymbol }) => position.TradingSymbol === tradingSymbol,
    positionAfter,
    withTrade: (trades, { row }) => {
      const isOfOrder = (trade: BrokerRow) => textIn(trade.AppOrderID) === textIn(row.AppOrderID);
      const place = trades.findIndex(isOfOrder);
      if (place < 0) return [...trades, row];
      // The new row replaces all rows of its order together: in the place of each, it would count several times.
      return trades.with(place, row).filter((trade) => trade === row || !isOfOrder(trade));
    },
  },

  duties: {
    copies: 'orders',
    copiesStopOrders: true,
    retries: 'all',
    selfTradeWords: ['self trade'],
    followsUp: 'all',
    keepsStopOrders: true,
  },
  logging: { name: 'xts', brokerType: 'xts' },
  refetchDelays: { orderBook: 200, balance: 3000, tradeBook: 3000, positions: 3000 },
  refetchesAfter: {
    order: ['orderBook', 'balance'],
    copy: ['orderBook', 'balance'],
    fill: ['tradeBook', 'positions'],
  },
};
