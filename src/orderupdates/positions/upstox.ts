import { type BrokerRow, numberIn, rowsAt, textIn } from '../brokerRows';
import type { PositionsFormat } from './format';

const sums = [
  'quantity',
  'overnight_buy_quantity',
  'overnight_sell_quantity',
  'day_buy_quantity',
  'day_sell_quantity',
];

const boughtIn = (row: BrokerRow) => numberIn(row.overnight_buy_quantity) + numberIn(row.day_buy_quantity);
const soldIn = (row: BrokerRow) => numberIn(row.overnight_sell_quantity) + numberIn(row.day_sell_quantity);
const average = (one: BrokerRow, other: BrokerRow, price: string, unitsIn: (row: BrokerRow) => number) => {
  const units = unitsIn(one) + unitsIn(other);
  const value = numberIn(one[price]) * unitsIn(one) + numberIn(other[price]) * unitsIn(other);
  return units ? value / units : 0;
};

/** One row for two of the same option. */
export const addedUp = (known: BrokerRow, row: BrokerRow): BrokerRow => {
  const units = sums.map((field) => [field, numberIn(known[field]) + numberIn(row[field])]);
  return {
    ...known,
    ...Object.fromEntries(units),
    buy_price: average(known, row, 'buy_price', boughtIn),
    sell_price: average(known, row, 'sell_price', soldIn),
  };
};

export const upstox: PositionsFormat = {
  ...rowsAt('data'),
  /** What was traded for the day alone has a row of its own. */
  merge: (rows) => {
    const positions = new Map<unknown, BrokerRow>();
    for (const row of rows) {
      const known = positions.get(row.instrument_token);
      positions.set(row.instrument_token, known ? addedUp(known, row) : row);
    }
    return [...positions.values()];
  },
  read: (row, { upstoxInstruments }) => {
    const instrumentId = textIn(row.instrument_token);
    const instrument = upstoxInstruments.byId(instrumentId);
    if (!instrument) throw new Error(`Upstox lists no option ${instrumentId}.`);
    return {
      tradingSymbol: upstoxInstruments.symbolOf(instrument),
      instrumentId,
      exchangeSegment: textIn(row.exchange),
      closedBuyQuantity: numberIn(row.overnight_buy_quantity) + numberIn(row.day_buy_quantity),
      closedSellQuantity: numberIn(row.overnight_sell_quantity) + numberIn(row.day_sell_quantity),
      netQuantity: numberIn(row.quantity),
      carriedQuantity: numberIn(row.overnight_buy_quantity) - numberIn(row.overnight_sell_quantity),
      avgBuyPrice: numberIn(row.buy_price),
      avgSellPrice: numberIn(row.sell_price),
    };
  },
  write: (held) => ({
    instrument_token: held.instrumentId,
    exchange: held.exchangeSegment,
    quantity: held.netQuantity,
    day_buy_quantity: held.closedBuyQuantity,
    day_sell_quantity: held.closedSellQuantity,
    buy_price: held.avgBuyPrice,
    sell_price: held.avgSellPrice,
  }),
};
