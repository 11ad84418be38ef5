import type { AtmValuesEntry } from '../../marketdata';
import type { IndexQuoteMap } from '../../shell/records';

/** The texts of one row of the spot table; `gain` gives the change its colour. */
export const spotCells = (index: IndexQuoteMap[string] | undefined, atm: AtmValuesEntry | undefined) => {
  const day = index?.ohlCData?.data;
  const quote = Number(index?.quote) || 0;
  const close = Number(day?.priceprevclose) || 0;
  const straddle = Number(atm?.atmValue || atm?.InitialAtmValue) || 0;
  const hasChange = quote !== 0 && close !== 0;
  const gain = hasChange ? quote - close : 0;
  return {
    spot: String(quote || '-'),
    gain,
    change: hasChange ? `${gain.toFixed(2)} (${((gain / close) * 100).toFixed(2)}%)` : '-',
    atmValue: straddle > 0 ? straddle.toFixed(2) : '-',
    atmPercent: straddle > 0 ? `${(quote ? (straddle / quote) * 100 : 0).toFixed(2)}%` : '-',
    high: String(day?.HIGH || day?.HP || '-'),
    low: String(day?.LOW || day?.LP || '-'),
  };
};
