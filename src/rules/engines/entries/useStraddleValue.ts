import { useContractQuote } from '../../../marketdata/page';
import type { EntryPage } from './entryPage';

/** Follows the ATM straddle of the selected contract; 0 unless both legs have a price. */
export const useStraddleValue = ({ atmIds }: EntryPage): number => {
  const { data: call } = useContractQuote(atmIds[0]);
  const { data: put } = useContractQuote(atmIds[1]);
  return call && put ? call + put : 0;
};
