import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import type { OrderLeg } from '../../execution';
import { type ActingLevel, isActing } from '../../execution/page';
import { isLeaving } from '../../execution/underway';
import { atmValuesKey, readQuoteOfToday } from '../../marketdata';
import { isMarketOpen } from '../../marketdata/page';
import { accountLabel, type InstrumentId, type PositionsStoryRow } from '../../model';
import { changeListEntry, readList } from '../../model/page';
import { type SpotWiseSlTargetEntry, spotWiseSlTargetKey, storedSpotWiseSlTarget } from '../../orderupdates';
import { exitByStoredLevel, type SpotLevel } from '../decidedLevels';
import { type QuantitySizes, quantityOf, readQtyCode } from '../quantityCode';
import { useSpotSlTarget } from '../ruleEntries';
import { placeForLevel } from '../ticks/placeForLevel';
import type { TickPage } from '../ticks/tickPage';
import { withoutLeaving } from '../ticks/withoutLeaving';
import { closingLeg, openingLeg, rollLegs, sizesFor, storyOf, strikeAway } from './heldPositions';
import { hasOrdersOut, isBeingClosed } from './ruleOrders';
import { useMarketPass } from './useMarketPass';

const moves: Record<string, number> = { away_1: 1, away_2: 2, close_1: -1, close_2: -2 };

/** The type tells on which side of the price the level was set, whether the position is bought or sold. */
const isSpotLevelCrossed = (
  cache: QueryClient,
  { type, value, instrument }: SpotWiseSlTargetEntry,
): boolean => {
  const picture = cache.getQueryData(atmValuesKey)?.[instrument];
  const price = picture?.syntheticFuturesPrice;
  const legs = [picture?.ceInitialInstrumentId, picture?.peInitialInstrumentId];
  if (!price || !legs.every((id) => id && readQuoteOfToday(cache, id))) return false;
  return type === 'SL' ? price > Number(value) : price < Number(value);
};

const spotWiseOrders = (code: string, row: PositionsStoryRow, sizes: QuantitySizes): OrderLeg[] => {
  const { fraction, action } = readQtyCode(code);
  // A move such as "away_1" takes the whole position, as does every other word that is no quantity.
  const quantity = quantityOf(code, Math.abs(row.netQuantity), sizes);
  if (action === 'A') return [openingLeg(row, Number(row.strikePrice), quantity)];
  const steps = moves[fraction];
  return steps ? rollLegs(row, strikeAway(row, steps), quantity) : [closingLeg(row, quantity)];
};

/** Sets the level of a position, or takes it away. */
export const writeSpotLevel = (cache: QueryClient, id: InstrumentId, entry: SpotWiseSlTargetEntry | null) =>
  changeListEntry<SpotWiseSlTargetEntry>(
    cache,
    spotWiseSlTargetKey,
    storedSpotWiseSlTarget,
    ({ instrumentId }) => instrumentId === id,
    () => entry,
    { orAppend: entry ?? undefined, isWrapped: true },
  );

/** Lets the levels close what an exit of everything leaves, but open nothing beside it. */
export const letSpotLevelsOnlyClose = (cache: QueryClient) =>
  changeListEntry<SpotWiseSlTargetEntry>(
    cache,
    spotWiseSlTargetKey,
    storedSpotWiseSlTarget,
    () => true,
    (entry) => {
      const { fraction, action } = readQtyCode(entry.qty);
      if (action === 'A') return null;
      return moves[fraction] ? { ...entry, qty: '1' } : entry;
    },
    { isWrapped: true },
  );

/**
 * The part of a position on which the level may act now, also while a smaller exit is on its way. An exit that has been
 * handed over, but has not reached the placement core yet, may be closing everything: a level that also opens waits for
 * it.
 */
const positionFor = (entry: SpotWiseSlTargetEntry, name: string, row: PositionsStoryRow, page: TickPage) => {
  const { fraction, action } = readQtyCode(entry.qty);
  const onlyCloses = action !== 'A' && !moves[fraction];
  const isUndecided = isBeingClosed(page, row) && !isLeaving(page.cache, page.primary.id, row);
  if (hasOrdersOut(page, name) || (isUndecided && !onlyCloses)) return undefined;
  return withoutLeaving(page, row, onlyCloses);
};

const readSpotLevels = (cache: QueryClient): readonly SpotWiseSlTargetEntry[] =>
  readList<SpotWiseSlTargetEntry>(cache, spotWiseSlTargetKey, storedSpotWiseSlTarget);

export const readSpotLevel = (cache: QueryClient, id: InstrumentId) =>
  readSpotLevels(cache).find(({ instrumentId }) => instrumentId === id);

export const actingSpotLevel = (cache: QueryClient, { entry }: Pick<SpotLevel, 'entry'>): ActingLevel => {
  const { instrumentId, value, qty, type } = entry;
  const isWanted = () => {
    const present = readSpotLevel(cache, instrumentId);
    return present?.value === value && present.qty === qty;
  };
  const settle = async (isPaid: Promise<boolean>) => {
    if ((await isPaid) && isWanted()) writeSpotLevel(cache, instrumentId, null);
  };
  const isTargetReached = () => isSpotLevelCrossed(cache, entry);
  return { isWanted, isReached: type === 'SL' ? undefined : isTargetReached, settle };
};

const carryOut = (entry: SpotWiseSlTargetEntry, page: TickPage): void => {
  const { cache, primary } = page;
  const { instrumentId, type } = entry;
  const held = storyOf(cache, primary.id)?.find((position) => position.instrumentId === instrumentId);
  const name = `Spot ${instrumentId}`;
  const row = held?.netQuantity ? positionFor(entry, name, held, page) : undefined;
  if (!row) return;
  const { tradingSymbol } = row;
  const level = `the spot ${type} of ${tradingSymbol}`;
  if (isActing(cache, level)) return;
  const sizes = sizesFor(page, row);
  if (!sizes) {
    enqueueSnackbar(`Lot size not found for ${row.instrument}`, { variant: 'error' });
    return;
  }
  const orders = spotWiseOrders(entry.qty, row, sizes);
  const logContext = { reason: `${type}_SpotWise`, item: entry };
  const place = (exitId?: string): Promise<unknown> =>
    placeForLevel(page, name, row, orders, { exitId, logContext });
  if (orders.some(({ isExit }) => isExit)) {
    const acting = actingSpotLevel(cache, { entry });
    void exitByStoredLevel(cache, { name: level, level: { at: 'spot', entry } }, acting, place);
  } else {
    writeSpotLevel(cache, instrumentId, null);
    void place();
  }
  enqueueSnackbar(`${type} triggered for ${tradingSymbol}`, {
    variant: 'success',
    brokerId: accountLabel(primary),
  });
};

export const followSpotLevels = (page: TickPage): void => {
  for (const entry of readSpotLevels(page.cache))
    if (isSpotLevelCrossed(page.cache, entry)) carryOut(entry, page);
};

/** Exits, adds to or moves a position when the synthetic future of its underlying crosses a level. */
export const useSpotWiseSlTargetExecution = (): void => {
  useSpotSlTarget();
  useMarketPass('Error during execution:', followSpotLevels, { mayAct: isMarketOpen });
};
