import { tradesAtBse } from '../../model';
import { type BrokerRow, numberIn, rowsAt, textIn } from '../brokerRows';
import { isListed, type PositionsFormat } from './format';

const sums = ['buyQty', 'buyAmt', 'sellQty', 'sellAmt'];

export const greek: PositionsFormat = {
  ...rowsAt('data'),
  /** Some answers spell the quantity with a capital letter. */
  tidy: ({ BuyQty, ...row }) => ({ ...row, buyQty: row.buyQty || BuyQty || 0 }),
  merge: (rows) => {
    const positions = new Map<unknown, BrokerRow>();
    for (const row of rows) {
      if (!row.description) continue;
      const known = positions.get(row.description);
      const sum = known && sums.map((field) => [field, numberIn(known[field]) + numberIn(row[field])]);
      positions.set(row.description, sum ? { ...known, ...Object.fromEntries(sum) } : row);
    }
    return [...positions.values()];
  },
  read: (row, { greekInstruments }) => {
    if (!isListed(row.tradeSymbol) || row.instrument !== 'OPTIDX') return undefined;
    const tradingSymbol = greekSymbol(textIn(row.description));
    const instrument = greekInstruments.bySymbol(tradingSymbol);
    const bought = numberIn(row.buyQty);
    const sold = numberIn(row.sellQty);
    return {
      tradingSymbol,
      instrumentId: instrument ? greekInstruments.idOf(instrument) : 0,
      exchangeSegment: tradesAtBse(textIn(row.tradeSymbol)) ? 'BSEFO' : 'NSEFO',
      closedBuyQuantity: bought,
      closedSellQuantity: sold,
      netQuantity: bought - sold,
      avgBuyPrice: bought && numberIn(row.buyAmt) / bought,
      avgSellPrice: sold && numberIn(row.sellAmt) / sold,
    };
  },
};

/** "NIFTY 02JAN25 CE 24000" with all four digits of the year. */
export const greekSymbol = (description: string): string =>
  description.replace(/(\d{2}[A-Z]{3})(\d{2})(?= )/, '$120$2');
