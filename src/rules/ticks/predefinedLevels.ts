import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useEffectEvent, useRef } from 'react';
import { quoteKey } from '../../marketdata';
import {
  type InstrumentId,
  now,
  type PositionsStoryRow,
  perPage,
  positionsStoryKey,
  setting,
  type UserSettings,
  userSettingsKey,
} from '../../model';
import { useInstrumentStoreContext, usePositionStories, useWhenChanged } from '../../model/page';
import { readSlTarget, writeSlTarget } from '../../orderupdates/page';
import { useUserSettings } from '../../shell/account/page';
import { useSyncBrokerSlOrders } from '../stopOrders/stopOrderHooks';
import { rearmedRecord } from './positionRules';

/** The stop losses of several new positions in a row go to the broker together. */
const SYNC_DELAY_MS = 800;

const kinds = { sl: 'predefined_sl', target: 'predefined_target' } as const;

const awaitsLevel = (
  cache: QueryClient,
  kind: keyof typeof kinds,
  { instrumentId, netQuantity }: PositionsStoryRow,
  settings: UserSettings | null | undefined,
): boolean =>
  Boolean(setting(settings, kinds[kind])) &&
  netQuantity !== 0 &&
  !readSlTarget(cache, kind, instrumentId)?.isManual;

/** Whether the settings will give the position a stop loss or a target with its first price. */
export const awaitsPredefinedLevel = (cache: QueryClient, row: PositionsStoryRow): boolean => {
  const settings = cache.getQueryData(userSettingsKey);
  return awaitsLevel(cache, 'sl', row, settings) || awaitsLevel(cache, 'target', row, settings);
};

/** How long before the fill of a trade its price may come, and how long after it. */
const PRICE_BEFORE_MS = 1000;
const PRICE_AFTER_MS = 2000;

/** Since when each position has waited for the price from which its levels are measured. */
const awaitingOn = perPage(() => new Map<InstrumentId, number>());

/**
 * The price from which a new position's level is measured; nothing while a fresh price may still come. Where an option
 * hardly trades, its last price may be hours old, and the price of the position's own trade would pass a level measured
 * from it at once.
 */
const priceFor = (cache: QueryClient, id: InstrumentId): number | undefined => {
  const { data, dataUpdatedAt = 0 } = cache.getQueryState<number>(quoteKey(id)) ?? {};
  const awaiting = awaitingOn(cache);
  const since = awaiting.get(id) ?? now();
  awaiting.set(id, since);
  return dataUpdatedAt >= since - PRICE_BEFORE_MS || now() - since >= PRICE_AFTER_MS ? data : undefined;
};

/**
 * Gives each open position the stop loss and the target of the settings once it has a price, unless it has had its own.
 * Answers whether any position has got one.
 */
const givePredefinedLevels = (
  cache: QueryClient,
  positions: readonly PositionsStoryRow[],
  settings: UserSettings,
): boolean => {
  let isChanged = false;
  for (const row of positions) {
    const { instrumentId: id } = row;
    const awaited = (['sl', 'target'] as const).filter((kind) => awaitsLevel(cache, kind, row, settings));
    const price = awaited.length > 0 ? priceFor(cache, id) : undefined;
    if (awaited.length === 0 || price) awaitingOn(cache).delete(id);
    if (!price) continue;
    for (const kind of awaited) writeSlTarget(cache, kind, id, rearmedRecord(kind, row, price, settings));
    isChanged = true;
  }
  return isChanged;
};

/**
 * Gives new positions of the primary account the levels of the settings, whatever the screen shows. The caller runs the
 * returned function when prices have moved.
 */
export const usePredefinedLevels = (): (() => void) => {
  const cache = useQueryClient();
  const { primaryBroker } = useInstrumentStoreContext();
  const { data: story } = usePositionStories(primaryBroker.id);
  const { data: settings } = useUserSettings();
  const syncBrokerSlOrders = useSyncBrokerSlOrders();
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);

  const protect = () => {
    // The cache is newer than the screen: a position that has just been closed must not get a level, which the next one
    // in the same option would inherit.
    const positions = cache.getQueryData(positionsStoryKey(primaryBroker.id))?.data ?? [];
    if (!givePredefinedLevels(cache, positions, cache.getQueryData(userSettingsKey) ?? {})) return;
    clearTimeout(timer.current);
    timer.current = setTimeout(() => void syncBrokerSlOrders(), SYNC_DELAY_MS);
  };
  const protectNow = useEffectEvent(protect);
  // A new position or another setting may ask for a level.
  useWhenChanged([story, settings], () => protectNow());
  return protect;
};
