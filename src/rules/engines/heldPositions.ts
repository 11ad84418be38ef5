import type { QueryClient } from '@tanstack/react-query';
import type { OrderLeg } from '../../execution';
import { closingSide } from '../../execution/underway';
import {
  atStrike,
  findNearestMultiple,
  formatDate,
  getInstrumentDetails,
  InstrumentIntervals,
  indexContractExpirationsKey,
  navInsDataKey,
  type PositionsStoryRow,
  positionsStoryKey,
} from '../../model';
import type { QuantitySizes } from '../quantityCode';
import type { StrikeKey } from '../records';

/** What the rules that manage open positions read of them, and the orders that they make of them. */

/** The positions story of an account; nothing while it is not loaded. */
export const storyOf = (cache: QueryClient, accountId: number): PositionsStoryRow[] | undefined =>
  cache.getQueryData(positionsStoryKey(accountId))?.data;

/** What is chosen in the header bar, the expiry as trading symbols write it. Empty or 0 means not known yet. */
export interface Selection {
  underlying: string;
  expiry: string;
  atmStrike: number;
}

export const selectionOf = (cache: QueryClient): Selection => {
  const chosen = cache.getQueryData(navInsDataKey);
  return {
    underlying: chosen?.instrumentName ?? '',
    expiry: formatDate(chosen?.instrumentExpiry ?? ''),
    atmStrike: Number(chosen?.atmPrice) || 0,
  };
};

export const isShort = ({ netQuantity }: PositionsStoryRow): boolean => netQuantity < 0;

export const isSelected = (
  row: PositionsStoryRow,
  { underlying, expiry }: Omit<Selection, 'atmStrike'>,
): boolean => row.instrument === underlying && row.expiry === expiry;

export const selectedShorts = (rows: readonly PositionsStoryRow[], selection: Selection) =>
  rows.filter((row) => isShort(row) && isSelected(row, selection));

export const strikeKeyOf = (strike: number | string, underlying: string): StrikeKey =>
  `${strike}-${underlying}`;

export const readStrikeKey = (key: StrikeKey): { strike: string; underlying: string } => {
  const [strike = '', underlying = ''] = key.split('-');
  return { strike, underlying };
};

export const intervalOf = (underlying: string): number => InstrumentIntervals[underlying] || 50;

/** A position's lot size; nothing while unknown. One larger than the position must be that of another contract. */
export const lotSizeOf = (
  cache: QueryClient,
  { instrument, expiry, netQuantity }: PositionsStoryRow,
): number | undefined => {
  const contracts = cache.getQueryData(indexContractExpirationsKey);
  const { LotSize } = getInstrumentDetails(contracts, instrument, expiry);
  return LotSize && LotSize <= Math.abs(netQuantity) ? LotSize : undefined;
};

/** What a level sizes its orders by; nothing while the lot size is not known. */
export const sizesFor = (
  { cache, orderQuantity }: { cache: QueryClient } & Pick<QuantitySizes, 'orderQuantity'>,
  row: PositionsStoryRow,
): QuantitySizes | undefined => {
  const lotSize = lotSizeOf(cache, row);
  const toWholeLots = (units: number, lot: number) => findNearestMultiple(cache, units, lot);
  return lotSize ? { lotSize, orderQuantity, toWholeLots } : undefined;
};

/** The strike so many intervals further from the money; nearer to it for a negative number. */
export const strikeAway = (row: PositionsStoryRow, steps: number): number =>
  Number(row.strikePrice) + (row.derivativeType === 'CE' ? steps : -steps) * intervalOf(row.instrument);

export const closingLeg = (row: PositionsStoryRow, quantity = Math.abs(row.netQuantity)): OrderLeg => ({
  tradingSymbol: row.tradingSymbol,
  action: closingSide(row),
  netQuantity: quantity,
  isExit: true,
});

/** Opens a position of the same side and series at that strike. */
export const openingLeg = (
  row: PositionsStoryRow,
  strike: number,
  quantity = Math.abs(row.netQuantity),
): OrderLeg => ({
  tradingSymbol: atStrike(row.tradingSymbol, strike),
  action: isShort(row) ? 'SELL' : 'BUY',
  netQuantity: quantity,
});

export const rollLegs = (row: PositionsStoryRow, strike: number, quantity?: number): OrderLeg[] => [
  closingLeg(row, quantity),
  openingLeg(row, strike, quantity),
];
