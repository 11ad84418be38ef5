import { formatTradingSymbol } from '../../model';
import { listIn, numberIn, rowsAt, textIn } from '../brokerRows';
import { isListed, type PositionsFormat } from './format';

export const kambala: PositionsFormat = {
  ...rowsAt(),
  /** Without positions the broker answers with a message. */
  rowsOf: (body) => listIn(body) ?? [],
  isTraded: (row) =>
    isListed(row.cname ? textIn(row.cname).split(' ')[0] : underlyingOf(textIn(row.tsym))) &&
    (row.exch === 'NFO' || row.exch === 'BFO') &&
    (row.s_prdt_ali === 'NRML' || row.prd === 'M'),
  read: (row, { kambalaInstruments }) => {
    const symbol = textIn(row.tsym);
    const instrument =
      kambalaInstruments.byId(textIn(row.token)) ?? kambalaInstruments.byBrokerSymbol(symbol);
    const bought = numberIn(row.daybuyqty) + numberIn(row.cfbuyqty);
    const sold = numberIn(row.daysellqty) + numberIn(row.cfsellqty);
    const buyAmount = numberIn(row.daybuyamt) + numberIn(row.cfbuyamt);
    const sellAmount = numberIn(row.daysellamt) + numberIn(row.cfsellamt);
    return {
      tradingSymbol: instrument ? kambalaInstruments.symbolOf(instrument) : convertSymbol(symbol),
      instrumentId: Number(row.token) || Number(instrument?.ExchangeToken) || 0,
      exchangeSegment: textIn(row.exch),
      closedBuyQuantity: bought,
      closedSellQuantity: sold,
      netQuantity: numberIn(row.netqty) || bought - sold,
      carriedQuantity: numberIn(row.cfbuyqty) - numberIn(row.cfsellqty),
      avgBuyPrice: average(row.totbuyavgprc, buyAmount, bought, row.daybuyavgprc),
      avgSellPrice: average(row.totsellavgprc, sellAmount, sold, row.daysellavgprc),
      netPrice: numberIn(row.netavgprc),
    };
  },
};

const average = (total: unknown, amount: number, quantity: number, ofToday: unknown): number => {
  if (numberIn(total) > 0) return numberIn(total);
  return quantity > 0 ? amount / quantity : numberIn(ofToday);
};

/** What stands before the expiry in "NIFTY30DEC25C24500" and in "SENSEX2681380000PE". */
const underlyingOf = (symbol: string): string | undefined => symbol.match(/^[A-Z]+(?=\d)/)?.[0];

/** For an option that the instrument file does not have. */
const convertSymbol = (symbol: string): string =>
  formatTradingSymbol(symbol) ||
  symbol.replace(/^([A-Z]+)(\d{2}[A-Z]{3})(\d{2})([CP])(\d+)$/, '$1 $220$3 $4E $5');
