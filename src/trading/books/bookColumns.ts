import type { ColDef } from 'ag-grid-community';

const textFilter = 'agTextColumnFilter';

/** A column for text that a broker sends. */
export const textColumn = {
  filter: textFilter,
  minWidth: 110,
  flex: 1,
  // If the first account's texts were numbers, the grid would expect numbers, and hide the texts of other brokers.
  cellDataType: false,
} satisfies ColDef;

/** Wide enough for "MIDCPNIFTY 25AUG2026 CE 13000". */
export const symbolColumn = { ...textColumn, minWidth: 260 } satisfies ColDef;

/** Some brokers' ids have nineteen digits. */
export const idColumn = { ...textColumn, minWidth: 180 } satisfies ColDef;

/** Wide enough for a date with the time to the millisecond, as XTS writes it. */
export const timeColumn = { ...textColumn, minWidth: 210 } satisfies ColDef;

/** Sorts by value, because brokers send numbers as text as well: "1000" is more than "75". */
export const numberColumn = {
  ...textColumn,
  type: 'rightAligned',
  // The grid would put the filter button on the left, where it seems to belong to the column before.
  headerClass: 'number',
  comparator: (one: unknown, other: unknown) => (Number(one) || 0) - (Number(other) || 0),
} satisfies ColDef;
