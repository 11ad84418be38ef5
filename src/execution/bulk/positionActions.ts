import {
  ExpiringInstrumentOptions,
  getExpiryFilterKey,
  type PositionsStoryRow,
  readSymbol,
  type Side,
} from '../../model';

/** Which underlyings and expiries the positions screen shows; what is not named is shown. */
export interface PositionFilters {
  instrumentFilters: Partial<Record<string, boolean>>;
  /** By `getExpiryFilterKey`. */
  expiryFilters: Partial<Record<string, boolean>>;
}

/** How much of each position an action trades. */
export interface ActionSize {
  /** A fraction of the position (1 is all of it), or a number of units. */
  quantity: number;
  isPercentage: boolean;
}

/** What the actions read of a position. */
export type Position = Pick<
  PositionsStoryRow,
  'tradingSymbol' | 'netQuantity' | 'instrument' | 'expiry' | 'derivativeType'
>;

export const positionOf = (tradingSymbol: string, netQuantity: number): Position => {
  const { underlying, expiry, type = 'CE' } = readSymbol(tradingSymbol);
  return { tradingSymbol, netQuantity, instrument: underlying, expiry, derivativeType: type };
};

/** What an action does to one position. */
export interface PositionOrder<Row extends Position = PositionsStoryRow> {
  row: Row;
  orderSide: Side;
  quantity: number;
}

/** Whole lots of the row's contract for a quantity above 0. */
export interface Lots {
  /** 0 while it is unknown. */
  sizeOf: (row: Position) => number;
  round: (quantity: number, lotSize: number) => number;
}

const isOpen = (row: Position): boolean => row.netQuantity !== 0;

export const passesFilters = (row: Position, filters: PositionFilters): boolean =>
  filters.instrumentFilters[row.instrument] !== false &&
  filters.expiryFilters[getExpiryFilterKey(row.instrument, row.expiry)] !== false;

/** Open positions; with an option type other than "ALL" only the sold ones of that type. */
export const openPositions = <Row extends Position>(
  rows: readonly Row[],
  actionFilter = 'ALL',
  filters?: PositionFilters,
): Row[] =>
  rows.filter(
    (row) =>
      isOpen(row) &&
      (actionFilter === 'ALL' || (row.netQuantity < 0 && row.derivativeType === actionFilter)) &&
      (!filters || passesFilters(row, filters)),
  );

/** "B" bought, "S" sold, "L" losing positions, or those of the named underlying. */
export const restrictedPositions = <Row extends Position>(
  rows: readonly Row[],
  restriction: string,
  mtmOf: (row: Row) => number | undefined,
): Row[] => {
  const isUnderlying = ExpiringInstrumentOptions.includes(restriction);
  return rows.filter(isOpen).filter((row) => {
    if (restriction === 'B') return row.netQuantity > 0;
    if (restriction === 'S') return row.netQuantity < 0;
    if (restriction === 'L') return (mtmOf(row) ?? 0) < 0;
    return isUnderlying && row.instrument === restriction;
  });
};

const normalized = (tradingSymbol: string): string => tradingSymbol.trim().toUpperCase();

/** The positions of these symbols; all of them when none is named. */
export const selectedPositions = (
  rows: readonly PositionsStoryRow[],
  tradingSymbols: readonly string[] = [],
): PositionsStoryRow[] => {
  const selection = new Set(tradingSymbols.map(normalized));
  return selection.size === 0
    ? [...rows]
    : rows.filter((row) => selection.has(normalized(row.tradingSymbol)));
};

/** Units that an exit can close, in whole lots. Without a lot size the placement core refuses the order and says so. */
const closable = (row: Position, lotSize: number): number => {
  const size = Math.abs(row.netQuantity);
  return size - (size % (lotSize || 1));
};

const isHedgeOf = (row: Position, sold: Position): boolean =>
  row.netQuantity > 0 &&
  sold.netQuantity < 0 &&
  row.instrument === sold.instrument &&
  row.expiry === sold.expiry &&
  row.derivativeType === sold.derivativeType;

/**
 * Sells no greater part of a bought option than is closed of the sold ones that it hedges. An exit takes at least a lot
 * of each, so small hedges would all go, and what stays sold would have none.
 */
const leaveHedges = <Row extends Position>(
  orders: readonly PositionOrder<Row>[],
  lots: Lots,
): PositionOrder<Row>[] =>
  orders.flatMap((order) => {
    const { row } = order;
    const hedged = orders.filter((each) => isHedgeOf(row, each.row));
    if (hedged.length === 0) return order;
    const lotSize = lots.sizeOf(row);
    const sold = hedged.reduce((sum, each) => sum + closable(each.row, lotSize), 0);
    const closed = hedged.reduce((sum, each) => sum + each.quantity, 0);
    const share = (closable(row, lotSize) * closed) / sold;
    const quantity = Math.min(order.quantity, share - (share % (lotSize || 1)));
    return quantity > 0 ? { ...order, quantity } : [];
  });

/** The order for each position: an exit closes it, an add makes it larger. An exit takes no more than the position has. */
export const ordersFor = <Row extends Position>(
  action: 'exit' | 'add',
  rows: readonly Row[],
  { quantity: wanted, isPercentage }: ActionSize,
  lots: Lots,
): PositionOrder<Row>[] => {
  const orders = rows.flatMap((row): PositionOrder<Row>[] => {
    const size = Math.abs(row.netQuantity);
    const lotSize = lots.sizeOf(row);
    const units = isPercentage ? size * (wanted || 1) : wanted;
    if (!(units > 0)) return [];
    const rounded = lotSize ? lots.round(units, lotSize) : size;
    const quantity = action === 'exit' ? Math.min(rounded, closable(row, lotSize)) : rounded;
    const isBuy = row.netQuantity > 0 === (action === 'add');
    return quantity > 0 ? [{ row, orderSide: isBuy ? 'BUY' : 'SELL', quantity }] : [];
  });
  return action === 'exit' ? leaveHedges(orders, lots) : orders;
};

/** The orders that bring each position to one size, in its own direction. A difference of less than a lot stays. */
export const ordersToMatch = (
  rows: readonly PositionsStoryRow[],
  targetQuantity: number,
  lots: Lots,
): PositionOrder[] =>
  rows.flatMap((row) => {
    const lotSize = lots.sizeOf(row);
    const surplus = Math.abs(row.netQuantity) - lots.round(targetQuantity, lotSize);
    if (Math.abs(surplus) < lotSize) return [];
    const [one] = ordersFor(
      surplus > 0 ? 'exit' : 'add',
      [row],
      { quantity: Math.abs(surplus), isPercentage: false },
      lots,
    );
    return one ?? [];
  });
