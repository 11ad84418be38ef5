import { formatExpiryDate, type PositionsStoryRow } from '../../model';
import type { PositionGridRow, SavedColumnEntry } from '../records';

const built = new WeakMap<PositionsStoryRow, PositionGridRow>();

/** One position for the grids. A position that has not changed keeps its row, and its cells are left alone. */
const gridRow = (story: PositionsStoryRow): PositionGridRow => {
  const known = built.get(story);
  if (known) return known;

  const { instrument, tradingSymbol, derivativeType, instrumentId, marketFeedId, netQuantity } = story;
  const tableType = netQuantity < 0 ? 'Sold' : 'Bought';
  const size = Math.abs(netQuantity);
  const priced = { tradingSymbol, instrumentId, marketFeedId };
  const row: PositionGridRow = {
    instrument,
    expiry: formatExpiryDate(story.expiry),
    originalExpiry: story.expiry,
    instrumentId,
    tableType,
    strikePrice: Number(story.strikePrice),
    derivativeType,
    netQuantity,
    closedQty: Math.min(story.closedSellQuantity, story.closedBuyQuantity),
    tradingSymbol,
    avgPrice: story.openTradePrice,
    ltp: priced,
    posValue: { ...priced, netQuantity: size },
    actions: {
      strikePrice: story.strikePrice,
      derivativeType,
      netQuantity: size,
      instrumentId,
      instrument,
      tradingSymbol,
      moveAwayInstrumentId: story.moveAwayInstrumentId,
      moveAwayTradingSymbol: story.moveAwayTradingSymbol,
      closeAwayInstrumentId: story.closeAwayInstrumentId,
      closeAwayTradingSymbol: story.closeAwayTradingSymbol,
      moveToStrikes: story.moveToStrikes,
      tableType,
    },
  };
  built.set(story, row);
  return row;
};

/** The rows of one grid: calls first, from the highest strike down, or puts first, from the lowest strike up. */
export const buildPositionGridRows = (
  story: readonly PositionsStoryRow[],
  tableType: PositionGridRow['tableType'],
  putsFirst: boolean,
): PositionGridRow[] => {
  const direction = putsFirst ? -1 : 1;
  const rank = ({ derivativeType }: PositionGridRow) => (derivativeType === 'CE' ? 0 : 1);
  return story
    .filter(({ netQuantity }) => (tableType === 'Sold' ? netQuantity < 0 : netQuantity > 0))
    .map(gridRow)
    .sort((one, other) => direction * (rank(one) - rank(other) || other.strikePrice - one.strikePrice));
};

/** Whether the user's columns put the puts in front. */
export const arePutsFirst = (columns: readonly Pick<SavedColumnEntry, 'field' | 'sort'>[]): boolean =>
  columns.some(({ field, sort }) => field === 'derivativeType' && Number(sort) === 1);
