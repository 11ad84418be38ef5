import { BrokersAlias } from '../../model';
import type { BrokerRow, BrokerValue } from '../../orderupdates';
import type { NormalizedTrade } from '../records';

type TradeField = Exclude<keyof NormalizedTrade, 'Broker'>;
/** The broker's name for each of our fields. */
type FieldNames = Record<TradeField, string>;

/** Field names that several brokers share. */
const commonFields: FieldNames = {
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
const tradeBookFieldMapping: Record<BrokersAlias, FieldNames> = {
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
  // The paper account has no trade book, so its trades are read from the order book.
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
    tradedQty: 'qty',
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

/** Kambala's servers fill different fields, so the first filled one counts. Without any, the value stays as read. */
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

/** Greek lists the orders that have traded, not their trades. */
const greekValues = ({ qty, pending_qty }: BrokerRow): Partial<NormalizedTrade> =>
  Number(pending_qty) > 0 ? { tradedQty: Number(qty) - Number(pending_qty) } : {};

const computedValues: Partial<Record<BrokersAlias, (row: BrokerRow) => Partial<NormalizedTrade>>> = {
  [BrokersAlias.GREEK]: greekValues,
  [BrokersAlias.KAMBALA]: kambalaValues,
};

/** Codes that a broker sends for the sides. Most brokers send the words. */
const sides: Partial<Record<BrokersAlias, Partial<Record<BrokerValue, string>>>> = {
  [BrokersAlias.GREEK]: { 1: 'BUY', 2: 'SELL' },
  [BrokersAlias.KAMBALA]: { B: 'BUY', S: 'SELL' },
};

/** The trade book of a broker in our words, row by row. A field that a row lacks stays absent. */
export const transformTradeBookData = (
  rows: readonly BrokerRow[],
  broker: BrokersAlias,
): NormalizedTrade[] => {
  if (!tradeBookFieldMapping[broker]) {
    console.error(`No field mapping found for broker: ${broker}`);
    return [];
  }
  const names = Object.entries(tradeBookFieldMapping[broker]) as [TradeField, string][];
  return rows.map((row) => {
    const trade: NormalizedTrade = { Broker: broker };
    for (const [field, name] of names) {
      const value = row[name] as BrokerValue | null | undefined;
      if (value !== undefined && value !== null) trade[field] = value;
    }
    if (trade.OrderSide) trade.OrderSide = sides[broker]?.[trade.OrderSide] ?? trade.OrderSide;
    return { ...trade, ...computedValues[broker]?.(row) };
  });
};
