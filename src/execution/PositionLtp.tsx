import { useContractQuote } from '../marketdata/page';
import type { InstrumentId } from '../model';

interface PositionLtpProps {
  value: { tradingSymbol: string; instrumentId: InstrumentId };
}

/** The last price of an instrument, in the grids of positions and rules. */
export const PositionLtp = ({ value }: PositionLtpProps) => {
  const { data: price } = useContractQuote(value.instrumentId);
  return <span>{price ? price.toFixed(2) : '-'}</span>;
};
