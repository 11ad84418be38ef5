import { BrokersAlias } from '../../model';
import type { BrokerRow } from '../../orderupdates';
import { type FieldNames, normalizeRows } from '../../orderupdates/page';
import type { NormalizedTrade } from '../records';

type TradeField = Exclude<keyof NormalizedTrade, 'Broker'>;

/** Several brokers have these names in common. */
const commonFields: FieldNames<TradeField> = {
  id: 'trade_id',
  symbol: 'tradingsymbol',
  quantity: 'quantity',
  price: 'average_price',
  ProductType: 'product',
  OrderSide: 'transaction_type',
  OrderAverageTradedPrice: 'average_price',
  OrderQuantity: 'quantity',
  LastExecutionTransactTime: 'fill_timestamp',
  AppOrderID: 'order_id',
  tradedQty: 'quantity',
  orderStatus: 'orderStatus',
};

/** What each broker calls the fields of a trade. */
const tradeBookFieldMapping: Record<BrokersAlias, FieldNames<TradeField>> = {
  [BrokersAlias.XTS]: {
    id: 'TradingSymbol',
    symbol: 'TradingSymbol',
    quantity: 'OrderQuantity',
    price: 'LastTradedPrice',
    ProductType: 'ProductType',
    OrderSide: 'OrderSide',
    OrderAverageTradedPrice: 'OrderAverageTradedPrice',
    OrderQuantity: 'OrderQuantity',
    LastExecutionTransactTime: 'LastExecutionTransactTime',
    AppOrderID: 'AppOrderID',
    tradedQty: 'LastTradedQuantity',
    orderStatus: 'OrderStatus',
  },
  [BrokersAlias.MULTITRADE]: { ...commonFields, tradedQty: 'LastTradedQuantity' },
  [BrokersAlias.UPSTOX]: { ...commonFields, LastExecutionTransactTime: 'exchange_timestamp' },
  // Read from the order book: on paper there are no trades of their own.
  [BrokersAlias.PAPERTRADE]: {
    ...commonFields,
    id: 'order_id',
    ProductType: 'exchange',
    LastExecutionTransactTime: 'order_timestamp',
    orderStatus: 'status',
  },
  [BrokersAlias.Zerodha]: { ...commonFields, orderStatus: 'fill' },
  [BrokersAlias.KOTAK]: {
    id: 'nOrdNo',
    symbol: 'trdSym',
    quantity: 'fldQty',
    price: 'avgPrc',
    ProductType: 'exSeg',
    OrderSide: 'trnsTp',
    OrderAverageTradedPrice: 'avgPrc',
    OrderQuantity: 'fldQty',
    LastExecutionTransactTime: 'flTm',
    AppOrderID: 'nOrdNo',
    tradedQty: 'fldQty',
    orderStatus: 'rptTp',
  },
  [BrokersAlias.ANGLEONE]: {
    id: 'fillid',
    symbol: 'tradingsymbol',
    quantity: 'fillsize',
    price: 'fillprice',
    ProductType: 'exchange',
    OrderSide: 'transactiontype',
    OrderAverageTradedPrice: 'fillprice',
    OrderQuantity: 'fillsize',
    LastExecutionTransactTime: 'filltime',
    AppOrderID: 'orderid',
    tradedQty: 'fillsize',
    orderStatus: 'fill',
  },
  [BrokersAlias.GREEK]: {
    id: 'gorderid',
    symbol: 'symbol',
    quantity: 'qty',
    price: 'AvgTrdPrice',
    ProductType: 'product',
    OrderSide: 'side',
    OrderAverageTradedPrice: 'AvgTrdPrice',
    OrderQuantity: 'qty',
    LastExecutionTransactTime: 'lu_time_exchange',
    AppOrderID: 'gorderid',
    tradedQty: 'disclosed_qty',
    orderStatus: 'order_status',
  },
  [BrokersAlias.KAMBALA]: {
    id: 'norenordno',
    symbol: 'tsym',
    quantity: 'qty',
    price: 'avgprc',
    ProductType: 's_prdt_ali',
    OrderSide: 'trantype',
    OrderAverageTradedPrice: 'avgprc',
    OrderQuantity: 'qty',
    LastExecutionTransactTime: 'norentm',
    AppOrderID: 'norenordno',
    tradedQty: 'fillshares',
    orderStatus: 'status',
  },
};

/** Kambala's servers fill now this field, now that one. What none of them has stays as it was read. */
const kambalaValues = (row: BrokerRow): Partial<NormalizedTrade> => {
  const firstOf = (...names: string[]) => {
    const name = names.find((name) => row[name] && Number(row[name]) !== 0);
    return name && (row[name] as string);
  };
  const product = firstOf('s_prdt_ali', 'prd');
  const price = firstOf('avgprc', 'flprc', 'prc');
  // `fillshares` is the running total of the order.
  const tradedQty = firstOf('flqty', 'fillshares', 'qty');
  return {
    ...(product && { ProductType: product }),
    ...(price && { price, OrderAverageTradedPrice: price }),
    ...(tradedQty && { tradedQty }),
    orderStatus: 'COMPLETE',
  };
};

/** The trade book of a broker in our words, row by row. */
export const transformTradeBookData = (
  rows: readonly BrokerRow[],
  broker: BrokersAlias,
): NormalizedTrade[] => {
  const trades: NormalizedTrade[] = normalizeRows(rows, broker, tradeBookFieldMapping);
  if (broker !== BrokersAlias.KAMBALA) return trades;
  return trades.map((trade, place) => ({ ...trade, ...kambalaValues(rows[place]!) }));
};
