import { type BrokerRow, numberIn, rowsAt, textIn } from '../brokerRows';
import { isOpenStatus, type ReportedOrder, type StreamFormat } from '../duties/format';

const endings: Record<string, ReportedOrder['state']> = {
  PartiallyFilled: 'partlyFilled',
  Filled: 'filled',
  Cancelled: 'cancelled',
  Rejected: 'rejected',
};

const sideIn = (row: BrokerRow): ReportedOrder['side'] =>
  textIn(row.OrderSide).toUpperCase() === 'BUY' ? 'BUY' : 'SELL';

/** Some servers tell of an ended order that nothing is left, though it was never filled. */
const unfilledOf = (row: BrokerRow): number =>
  row.CumulativeQuantity === undefined
    ? numberIn(row.LeavesQuantity)
    : numberIn(row.OrderQuantity) - numberIn(row.CumulativeQuantity);

const fillId = (row: BrokerRow): string => textIn(row.ExecutionID);

export const xtsFormat: StreamFormat = {
  readOrder: (row) => {
    const status = textIn(row.OrderStatus);
    return {
      row,
      id: textIn(row.AppOrderID),
      tag: textIn(row.OrderUniqueIdentifier),
      status,
      state: isOpenStatus(status) ? 'open' : endings[status],
      reason: textIn(row.CancelRejectReason),
      isCarried: row.ProductType === 'NRML',
      tradingSymbol: textIn(row.TradingSymbol),
      instrumentId: Number(row.ExchangeInstrumentID),
      side: sideIn(row),
      quantity: numberIn(row.OrderQuantity),
      unfilled: unfilledOf(row),
      limitPrice: numberIn(row.OrderPrice),
      averagePrice: numberIn(row.OrderAverageTradedPrice),
      stopPrice: row.OrderType === 'StopLimit' ? numberIn(row.OrderStopPrice) : 0,
    };
  },
  readFill: (row) => ({
    row,
    id: fillId(row),
    tag: textIn(row.OrderUniqueIdentifier),
    isCarried: row.ProductType === 'NRML',
    tradingSymbol: textIn(row.TradingSymbol),
    side: sideIn(row),
    quantity: numberIn(row.LastTradedQuantity),
    price: numberIn(row.LastTradedPrice),
  }),
  fillId,
  rowToPlace: ({ row }, tag, quantity) => ({
    ...row,
    OrderUniqueIdentifier: tag,
    LeavesQuantity: quantity,
  }),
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
  isReplacedBy: (trade, { row }) => textIn(trade.AppOrderID) === textIn(row.AppOrderID),
  isPositionOf: (position, { tradingSymbol }) => position.TradingSymbol === tradingSymbol,
  positionAfter: ({ row, side, quantity, price }, position) => {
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
  },

  refetchDelays: { orderBook: 200, balance: 3000, tradeBook: 3000, positions: 3000 },
};
