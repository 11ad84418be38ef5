import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import type { OrderLeg } from '../../execution';
import { isAllLeaving } from '../../execution/page';
import { atmValuesKey } from '../../marketdata';
import {
  findNearestMultiple,
  getInstrumentDetails,
  type InstrumentId,
  indexContractExpirationsKey,
  type PositionsStoryRow,
} from '../../model';
import { changeListEntry, readList } from '../../model/page';
import { type SpotWiseSlTargetEntry, spotWiseSlTargetKey, storedSpotWiseSlTarget } from '../../orderupdates';
import { type QuantitySizes, quantityOf, readQtyCode } from '../quantityCode';
import { useSpotSlTarget } from '../ruleEntries';
import type { TickPage } from '../ticks/followPositions';
import { placeAlone } from '../ticks/placeAlone';
import { closingLeg, isShort, openingLeg, rollLegs, storyOf, strikeAway } from './heldPositions';
import { hasOrdersOut, mustWait, placeForRule } from './ruleOrders';
import { useMarketPass } from './useMarketPass';

const moves: Record<string, number> = { away_1: 1, away_2: 2, close_1: -1, close_2: -2 };

/** The type tells on which side of the price the level was set, whatever the position is. */
const isSpotLevelCrossed = ({ type, value }: SpotWiseSlTargetEntry, price: number | undefined) =>
  Boolean(price) && (type === 'SL' ? price! > Number(value) : price! < Number(value));

const spotWiseOrders = (code: string, row: PositionsStoryRow, sizes: QuantitySizes): OrderLeg[] => {
  const { fraction, action } = readQtyCode(code);
  // A move takes the whole position, as does every word that is no quantity.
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

/** What only closes need not wait for a smaller exit: the placement core cuts it to what that one leaves. */
const isHeldUp = (entry: SpotWiseSlTargetEntry, name: string, row: PositionsStoryRow, page: TickPage) => {
  const { fraction, action } = readQtyCode(entry.qty);
  if (action === 'A' || moves[fraction]) return mustWait(page, name, [row]);
  return hasOrdersOut(page, name) || isAllLeaving(page.cache, page.primary.id, row);
};

const carryOut = (entry: SpotWiseSlTargetEntry, page: TickPage): void => {
  const { cache, primary, orderQuantity } = page;
  const row = storyOf(cache, primary.id)?.find(({ instrumentId }) => instrumentId === entry.instrumentId);
  const name = `Spot ${entry.instrumentId}`;
  if (!row?.netQuantity || isHeldUp(entry, name, row, page)) return;
  const contracts = cache.getQueryData(indexContractExpirationsKey);
  const { LotSize: lotSize } = getInstrumentDetails(contracts, row.instrument, row.expiry);
  if (!lotSize || lotSize > Math.abs(row.netQuantity)) {
    enqueueSnackbar(`Lot size not found for ${row.instrument}`, { variant: 'error' });
    return;
  }
  const toWholeLots = (units: number, lot: number) => findNearestMultiple(cache, units, lot);
  const orders = spotWiseOrders(entry.qty, row, { lotSize, orderQuantity, toWholeLots });
  const logContext = { reason: `${entry.type}_SpotWise`, item: entry };
  writeSpotLevel(cache, entry.instrumentId, null);
  if (orders.length > 1 && isShort(row))
    void placeForRule(page, name, { orders, logContext, isRoll: true, isLevel: true });
  else for (const leg of orders) void placeAlone(page, leg, logContext);
  enqueueSnackbar(`${entry.type} triggered for ${row.tradingSymbol}`, { variant: 'success' });
};

export const followSpotLevels = (page: TickPage): void => {
  const atmValues = page.cache.getQueryData(atmValuesKey);
  for (const entry of readList<SpotWiseSlTargetEntry>(
    page.cache,
    spotWiseSlTargetKey,
    storedSpotWiseSlTarget,
  )) {
    if (isSpotLevelCrossed(entry, atmValues?.[entry.instrument]?.syntheticFuturesPrice))
      carryOut(entry, page);
  }
};

/** Exits, adds to or moves a position when the synthetic future of its underlying crosses a level. */
export const useSpotWiseSlTargetExecution = (): void => {
  useSpotSlTarget();
  useMarketPass('Error during execution:', followSpotLevels);
};
