import { useContractQuote } from '../../marketdata/page';
import type { PriceRuleRow } from '../../model/records';

/** The present difference between the prices of two options, in points or in percent of the cheaper one. */
export const PriceDiffLabel = ({
  ceInstrumentId,
  peInstrumentId,
  diffType,
}: Pick<PriceRuleRow, 'ceInstrumentId' | 'peInstrumentId' | 'diffType'>) => {
  const { data: call = 0 } = useContractQuote(ceInstrumentId);
  const { data: put = 0 } = useContractQuote(peInstrumentId);
  const difference = Math.abs(call - put);
  if (diffType === 'Net') return ` (${difference.toFixed(2)})`;
  const cheaper = Math.min(call, put);
  return cheaper ? ` (${((difference / cheaper) * 100).toFixed(2)}%)` : '';
};
