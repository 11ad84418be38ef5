import { type Query, type QueryClient, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { openInterestKey } from '../../marketdata';
import { readSymbol, seriesOf } from '../../model';
import { oiTopRanksKey } from '../keys';

export type OIRank = 1 | 2 | 3;

const FRESH_FOR = 300_000;

const scales = [
  { from: 10_000_000, unit: 'Cr' },
  { from: 100_000, unit: 'L' },
  { from: 1_000, unit: 'K' },
];

/** Reads a text by the number that it begins with, and anything else as a number. */
const toNumber = (value: unknown): number =>
  typeof value === 'string' ? Number.parseFloat(value) : Number(value);

const round = (value: number): string => String(Number(value.toFixed(2)));

/** "1.23Cr", "1.5L", "12.5K" or the plain number; "-" for none. */
export const formatOI = (value: unknown): string => {
  if (value === null || value === undefined || value === '') return '-';
  const amount = toNumber(value);
  if (Number.isNaN(amount)) return '-';
  const size = Math.abs(amount);
  const scale = scales.find(({ from }) => size >= from);
  const text = scale ? round(size / scale.from) + scale.unit : round(size);
  return amount < 0 ? `-${text}` : text;
};

/** The open interest that a cache entry holds; 0 where there is none. */
export const extractOIValue = (entry: unknown): number => {
  if (entry === null || entry === undefined) return 0;
  if (typeof entry !== 'object') return Number(entry) || 0;
  const { oi, openInterest } = entry as { oi?: unknown; openInterest?: unknown };
  return toNumber(oi ?? openInterest) || 0;
};

const [family, kind] = openInterestKey('');

/** The option whose open interest a cache entry holds. */
const optionOf = ({ queryKey }: Query): string | undefined =>
  queryKey[1] === kind && queryKey[0] === family && typeof queryKey[2] === 'string' ? queryKey[2] : undefined;

/**
 * The three highest open interests of one side of a contract, whether the chain shows them or not. Equal ones share
 * a rank, and the ranks after it are left out.
 */
export const computeTopOIRanks = (
  cache: QueryClient,
  underlying: string,
  expiry: string,
  type: string,
): Record<string, OIRank> => {
  const beginning = `${underlying} ${expiry} ${type} `;
  const options: { option: string; value: number }[] = [];
  for (const query of cache.getQueryCache().getAll()) {
    const option = optionOf(query);
    if (!option?.startsWith(beginning)) continue;
    const value = extractOIValue(query.state.data);
    if (value > 0) options.push({ option, value });
  }
  options.sort((one, other) => other.value - one.value);

  const ranks: Record<string, OIRank> = {};
  let rank = 0;
  for (const [place, { option, value }] of options.entries()) {
    if (value !== options[place - 1]?.value) rank = place + 1;
    if (rank > 3) break;
    ranks[option] = rank as OIRank;
  }
  return ranks;
};

/** The caches whose open interest is ranked whenever it changes. */
const subscribedClients = new WeakSet<QueryClient>();

/** Keeps the ranks of a cache current, each contract's side once a frame at the most. */
export const initOIHeatmapQuerySync = (cache: QueryClient): void => {
  if (subscribedClients.has(cache)) return;
  subscribedClients.add(cache);
  const changed = new Map<string, Parameters<typeof oiTopRanksKey>>();

  const rank = () => {
    const sides = [...changed.values()];
    changed.clear();
    for (const side of sides) cache.setQueryData(oiTopRanksKey(...side), computeTopOIRanks(cache, ...side));
  };
  cache.getQueryCache().subscribe((event) => {
    const option = event.type === 'updated' && optionOf(event.query);
    if (!option) return;
    const { underlying, expiry, type } = readSymbol(option);
    if (!type) return;
    if (changed.size === 0) requestAnimationFrame(rank);
    changed.set(seriesOf(option), [underlying, expiry, type]);
  });
};

/** Which place an option's open interest takes on its side of the contract; nothing from the fourth on. */
export const useOIRank = (option: string): OIRank | undefined => {
  const cache = useQueryClient();
  useEffect(() => initOIHeatmapQuerySync(cache), [cache]);
  const { underlying, expiry, type } = readSymbol(option);
  const { data } = useQuery({
    queryKey: oiTopRanksKey(underlying, expiry, type!),
    queryFn: () => computeTopOIRanks(cache, underlying, expiry, type!),
    staleTime: FRESH_FOR,
    enabled: type !== undefined,
    select: (ranks) => ranks[option] ?? null,
  });
  return data ?? undefined;
};
