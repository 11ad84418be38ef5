import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useEffectEvent, useRef } from 'react';
import { quoteKey } from '../../marketdata';
import {
  type PositionsStoryRow,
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

/** Several new positions in a row reach the broker as one change. */
const SYNC_DELAY_MS = 800;

const kinds = { sl: 'predefined_sl', target: 'predefined_target' } as const;

/**
 * Gives each open position the stop loss and the target of the settings once it has a price, unless it has had its
 * own. Answers whether any position has got one.
 */
const givePredefinedLevels = (
  cache: QueryClient,
  positions: readonly PositionsStoryRow[],
  settings: UserSettings,
): boolean => {
  let isChanged = false;
  for (const kind of ['sl', 'target'] as const) {
    if (!setting(settings, kinds[kind])) continue;
    for (const row of positions) {
      const { instrumentId, netQuantity } = row;
      if (netQuantity === 0 || readSlTarget(cache, kind, instrumentId)?.isManual) continue;
      const price = cache.getQueryData(quoteKey(instrumentId));
      if (!price) continue;
      writeSlTarget(cache, kind, instrumentId, rearmedRecord(kind, row, price, settings));
      isChanged = true;
    }
  }
  return isChanged;
};

/**
 * Protects new positions of the primary account by the settings, whatever the screen shows. The caller says when
 * prices have moved.
 */
export const usePredefinedLevels = (): (() => void) => {
  const cache = useQueryClient();
  const { primaryBroker } = useInstrumentStoreContext();
  const { data: story } = usePositionStories(primaryBroker.id);
  const { data: settings } = useUserSettings();
  const syncBrokerSlOrders = useSyncBrokerSlOrders();
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);

  const protect = () => {
    // Newer than what is drawn: a position that has just been closed must not get a level for the next one.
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
