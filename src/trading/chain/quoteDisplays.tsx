import { quoteKey } from '../../marketdata';
import { useContractOI } from '../../marketdata/page';
import type { InstrumentId, TradingSymbol } from '../../model';
import { useLiveElement, writeText } from '../../model/page';
import { formatOI } from './openInterest';

/** How many digits a price lacks to two decimals. The chain leaves room for them, so that all prices line up. */
const missingDigits = (price: number): string => {
  const [, decimals = ''] = String(price).split('.');
  return ['2', '1'][decimals.length] ?? '';
};

interface QuoteDisplayProps {
  /** Absent while the primary's feed does not list the option. */
  instrumentId: InstrumentId | undefined;
}

/** The last price as the feed sent it. */
export const LtpQuoteDisplay = ({ instrumentId = '' }: QuoteDisplayProps) => {
  const element = useLiveElement([quoteKey(instrumentId)], (span, price) => {
    writeText(span, price ? String(price) : '-');
    const missing = price ? missingDigits(price) : '';
    if ((span.dataset.missing ?? '') !== missing) span.dataset.missing = missing;
  });
  return <span ref={element} />;
};

interface TotalQuoteDisplayProps {
  ceInstrumentId: InstrumentId | undefined;
  peInstrumentId: InstrumentId | undefined;
}

/** What a call and a put cost together. */
export const TotalQuoteDisplay = ({ ceInstrumentId = '', peInstrumentId = '' }: TotalQuoteDisplayProps) => {
  const legs = [quoteKey(ceInstrumentId), quoteKey(peInstrumentId)];
  const element = useLiveElement(legs, (span, call = 0, put = 0) => writeText(span, (call + put).toFixed(2)));
  return <span ref={element} />;
};

/** An option's open interest. Here `instrumentId` is its trading symbol. */
export const QuoteOIDisplays = ({ instrumentId }: { instrumentId: TradingSymbol }) => {
  const { data: record } = useContractOI(instrumentId);
  return <span style={{ fontSize: 11 }}>{formatOI(record?.oi || undefined)}</span>;
};
