import { BrokersAlias } from '../../model';
import { type BrokerRow, listIn } from '../brokerRows';

/** The rows of an order book or a trade book as its broker answers it; nothing when there is no list in it. */
export const bookRows = (book: unknown, broker: BrokersAlias): BrokerRow[] | undefined => {
  const { result, data } = (book ?? {}) as { result?: unknown; data?: unknown };
  return broker === BrokersAlias.XTS ? listIn(result) : (listIn(book) ?? listIn(data));
};

export const rowsOf = (book: unknown, broker: BrokersAlias): BrokerRow[] => bookRows(book, broker) ?? [];
