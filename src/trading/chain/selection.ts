import type { OptionType } from '../../model';

/** The call and the put that one row of a chain trades. */
export interface ChainLegs {
  ceStrike: number;
  peStrike: number;
}

/** The price cell that the keyboard trades. It is known by its option, because rows come and go. */
export interface ChainCellSelection {
  /** The strike. */
  price: number;
  type: OptionType;
}

export const isSelected = (selection: ChainCellSelection | null, type: OptionType, strike: number): boolean =>
  selection?.price === strike && selection.type === type;

const cellOf = (row: ChainLegs | undefined, type: OptionType): ChainCellSelection | undefined =>
  row && { price: type === 'CE' ? row.ceStrike : row.peStrike, type };

/** Where an arrow key leads; nowhere at an edge and while the selected option has no row. */
export const neighbourOf = (
  rows: readonly ChainLegs[],
  { price, type }: ChainCellSelection,
  key: string,
): ChainCellSelection | undefined => {
  const place = rows.findIndex((row) => cellOf(row, type)?.price === price);
  if (place < 0) return undefined;
  if (key === 'ArrowUp') return cellOf(rows[place - 1], type);
  if (key === 'ArrowDown') return cellOf(rows[place + 1], type);
  if (key === 'ArrowLeft' && type === 'PE') return cellOf(rows[place], 'CE');
  if (key === 'ArrowRight' && type === 'CE') return cellOf(rows[place], 'PE');
  return undefined;
};

/** Names a price cell in the page. */
export const cellName = ({ price, type }: ChainCellSelection): string => `${price}${type}`;

export const namedCell = (name: string): ChainCellSelection => ({
  price: Number(name.slice(0, -2)),
  type: name.slice(-2) as OptionType,
});
