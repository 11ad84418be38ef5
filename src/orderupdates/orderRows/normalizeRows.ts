import { BrokersAlias } from '../../model';
import type { BrokerRow } from '../brokerRows';
import type { BrokerValue } from '../records';

/** Our name of a field to the broker's; of several, the first that a row has filled counts. */
export type FieldNames<Field extends string> = Partial<Record<Field, string | string[]>>;

/** The rows of an order book or a trade book as its broker answers it; nothing when there is no list in it. */
export const bookRows = (book: unknown, broker: BrokersAlias): BrokerRow[] | undefined => {
  const { result, data } = (book ?? {}) as { result?: unknown; data?: unknown };
  const rows = broker === BrokersAlias.XTS ? result : Array.isArray(book) ? book : data;
  return Array.isArray(rows) ? rows : undefined;
};

export const rowsOf = (book: unknown, broker: BrokersAlias): BrokerRow[] => bookRows(book, broker) ?? [];

/** By our name of a field, the codes in it that stand for words. Most brokers send the words. */
const brokerWords: Record<BrokersAlias, Record<string, Record<string, string>>> = {
  [BrokersAlias.XTS]: {},
  [BrokersAlias.MULTITRADE]: {},
  [BrokersAlias.UPSTOX]: {},
  [BrokersAlias.PAPERTRADE]: {},
  [BrokersAlias.KOTAK]: {},
  [BrokersAlias.Zerodha]: {},
  [BrokersAlias.ANGLEONE]: {},
  [BrokersAlias.GREEK]: {
    OrderSide: { 1: 'BUY', 2: 'SELL' },
    OrderType: { 1: 'LIMIT', 2: 'MARKET', 3: 'SL', 4: 'SLM' },
  },
  [BrokersAlias.KAMBALA]: {
    OrderSide: { B: 'BUY', S: 'SELL' },
    OrderType: { LMT: 'LIMIT', MKT: 'MARKET' },
  },
};

const fieldOf = (row: BrokerRow, name: string | string[]): unknown =>
  typeof name === 'string' ? row[name] : name.map((one) => row[one]).find((value) => (value ?? '') !== '');

/** Puts a broker's rows under our names. A field that a row lacks stays absent. */
export const normalizeRows = <Field extends string>(
  rows: readonly BrokerRow[],
  broker: BrokersAlias,
  mapping: Record<BrokersAlias, FieldNames<Field>>,
) => {
  if (!mapping[broker]) {
    console.error(`No field mapping found for broker: ${broker}`);
    return [];
  }
  const names = Object.entries(mapping[broker]) as [Field, string | string[]][];
  return rows.map((row) => {
    const values: Partial<Record<Field, BrokerValue>> = {};
    for (const [field, name] of names) {
      const value = fieldOf(row, name) as BrokerValue | null | undefined;
      if (value === undefined || value === null) continue;
      values[field] = brokerWords[broker][field]?.[value] ?? value;
    }
    return { Broker: broker, ...values };
  });
};
