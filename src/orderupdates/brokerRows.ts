/** One row of a broker's answer or one event of its stream, in the broker's own words. */
export type BrokerRow = Record<string, unknown>;

/** Where a broker's answer keeps its rows. */
export interface RowsPlace {
  /** Undefined if the answer has no list there. */
  rowsOf(body: unknown): BrokerRow[] | undefined;
  /** The answer with other rows and everything else as it was. */
  withRows(body: unknown, rows: BrokerRow[]): unknown;
}

/** Undefined for anything but a list. Some brokers' lists hold a row that is `null`, which is left out. */
export const listIn = (value: unknown): BrokerRow[] | undefined => {
  if (!Array.isArray(value)) return undefined;
  return value.includes(null) ? value.filter((row) => row !== null) : value;
};

const put = (record: unknown, [name, ...further]: string[], rows: BrokerRow[]): unknown =>
  name === undefined
    ? rows
    : { ...(record as BrokerRow), [name]: put((record as BrokerRow | undefined)?.[name], further, rows) };

/** Finds the rows by the field names that lead to them. Without names, the answer is the list itself. */
export const rowsAt = (...path: string[]): RowsPlace => ({
  rowsOf: (body) =>
    listIn(path.reduce((record, name) => (record as BrokerRow | null | undefined)?.[name], body)),
  withRows: (body, rows) => put(body, path, rows),
});

/** Brokers send numbers as text as well; what is no number counts as 0. */
export const numberIn = (value: unknown): number => Number(value) || 0;

export const textIn = (value: unknown): string =>
  value === undefined || value === null ? '' : String(value);
