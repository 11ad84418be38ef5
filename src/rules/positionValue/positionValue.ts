import { useQueryClient } from '@tanstack/react-query';
import { useCallback, useMemo, useReducer } from 'react';
import type { InstrumentId, OptionType } from '../../model';
import {
  useCacheEntry,
  useInstrumentStoreContext,
  usePositionStories,
  useWhenChanged,
} from '../../model/page';
import { positionValueKey, underlyingPositionValueKey } from '../keys';
import { useAfterMtmRefresh } from '../mtm/mtmHooks';
import { computePositionValueFromInstrument, refreshPositionValues } from './computePositionValue';
import { sumNetValues } from './summarize';

const usePrimaryValue = (underlying?: string) => {
  const cache = useQueryClient();
  const { primaryBroker } = useInstrumentStoreContext();
  const { data: story } = usePositionStories(primaryBroker.id);
  const { data } = useCacheEntry(underlying ? underlyingPositionValueKey(underlying) : positionValueKey);
  const refetch = useCallback(() => refreshPositionValues(cache), [cache]);
  // The story and the underlying decide what is summed.
  useWhenChanged([refetch, story, underlying], refetch);
  useAfterMtmRefresh(refetch);
  return { data, refetch };
};

/**
 * The value of the primary account's positions. The rules renew it when a price moves; a price that was asked for
 * counts with the next MTM.
 */
export const usePositionValue = () => usePrimaryValue();

/** The value of the primary account's positions in the selected underlying. */
export const usePositionValueForInstrument = () =>
  usePrimaryValue(useInstrumentStoreContext().instrumentName);

/** The value of chosen instruments of one account; nothing while none is chosen. */
export const usePositionValueFromInstrument = ({
  instrumentIds,
  brokerId,
}: {
  instrumentIds: readonly InstrumentId[];
  brokerId: number;
}) => {
  const cache = useQueryClient();
  const [, refetch] = useReducer((count: number) => count + 1, 0);
  // This value is drawn anew whenever that of all positions changes, which follows the primary's prices and positions.
  usePositionValue();
  useAfterMtmRefresh(refetch);
  const data =
    instrumentIds.length > 0 ? computePositionValueFromInstrument(cache, instrumentIds, brokerId) : undefined;
  return { data, refetch };
};

interface PricedRow {
  netQuantity: number;
  derivativeType: OptionType;
  ltp?: number;
}

const noRows: PricedRow[] = [];

/** Net values of rows that carry their own last prices. */
export const useNetValueTotals = (rows: readonly PricedRow[] | null | undefined, enabled = true) =>
  useMemo(
    () => sumNetValues(enabled && Array.isArray(rows) ? (rows as PricedRow[]) : noRows, (row) => row.ltp),
    [rows, enabled],
  );
