import { quoteKey } from '../marketdata';
import type { InstrumentId } from '../model';
import { useLiveElement, writeText } from '../model/page';

interface PositionLtpProps {
  value: { tradingSymbol: string; instrumentId: InstrumentId };
}

/** The last price of an instrument, in the grids of positions and rules. */
export const PositionLtp = ({ value }: PositionLtpProps) => {
  const element = useLiveElement([quoteKey(value.instrumentId)], (span, price) =>
    writeText(span, price ? price.toFixed(2) : '-'),
  );
  return <span ref={element} />;
};
