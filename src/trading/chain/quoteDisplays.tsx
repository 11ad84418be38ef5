import { useContractOI, useContractQuote } from '../../marketdata/page';
import type { InstrumentId, TradingSymbol } from '../../model';
import { formatOI } from './openInterest';

/** How many digits a price lacks to two decimals; the chain leaves their room, so that all prices stand in line. */
const missingDigits = (price: number): number | undefined => {
  const [, decimals = ''] = String(price).split('.');
  return 2 - decimals.length || undefined;
};

interface QuoteDisplayProps {
  /** Absent while the primary's feed does not list the option. */
  instrumentId: InstrumentId | undefined;
}

/** The last price as the feed sent it. */
export const LtpQuoteDisplay = ({ instrumentId = '' }: QuoteDisplayProps) => {
  const { data: price } = useContractQuote(instrumentId);
  return price ? <span data-missing={missingDigits(price)}>{price}</span> : <span>-</span>;
};

interface TotalQuoteDisplayProps {
  ceInstrumentId: InstrumentId | undefined;
  peInstrumentId: InstrumentId | undefined;
}

/** What a call and a put cost together. */
export const TotalQuoteDisplay = ({ ceInstrumentId = '', peInstrumentId = '' }: TotalQuoteDisplayProps) => {
  const { data: call = 0 } = useContractQuote(ceInstrumentId);
  const { data: put = 0 } = useContractQuote(peInstrumentId);
  return <span>{(call + put).toFixed(2)}</span>;
};

/** An option's open interest. Here `instrumentId` is its trading symbol. */
export const QuoteOIDisplays = ({ instrumentId }: { instrumentId: TradingSymbol }) => {
  const { data: record } = useContractOI(instrumentId);
  return <span style={{ fontSize: 11 }}>{formatOI(record?.oi || undefined)}</span>;
};
