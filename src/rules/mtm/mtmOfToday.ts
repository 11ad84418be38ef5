import type { QueryClient } from '@tanstack/react-query';
import { closeSnackbar, enqueueSnackbar, type SnackbarKey } from 'notistack';
import { isMarketOpen } from '../../marketdata/page';
import { perPage, utcDay } from '../../model';
import { getStoredValue, setLocalStorageData } from '../../model/page';
import { ipcBridge } from '../../shell/bridge/page';
import type { MtmRange, MtmRanges } from '../records';
import { storedMtmRanges } from '../storedKeys';

/*
 * The MTM begins anew every day, at 0. A level that keeps a profit, or that lies on the way back from a loss, is passed
 * by then and would act with the first trade of the morning. So a level acts only once today's MTM has stood where the
 * level is not reached.
 */

interface Ranges {
  today: Map<number, MtmRange>;
  /** The ranges as the next page will know them. */
  kept: Map<number, MtmRange>;
  isLoaded: boolean;
}

const rangeOf = (ranges: Map<number, MtmRange>, accountId: number): MtmRange => {
  const day = utcDay();
  const range = ranges.get(accountId);
  return range?.day === day ? range : { day, low: 0, high: 0 };
};

const widen = (ranges: Map<number, MtmRange>, accountId: number, ...values: number[]): void => {
  const { day, low, high } = rangeOf(ranges, accountId);
  ranges.set(accountId, { day, low: Math.min(low, ...values), high: Math.max(high, ...values) });
};

/** Earlier versions kept the day alone, for an account whose stop loss locked a profit then. */
const readRange = (range: MtmRanges[string]): MtmRange =>
  typeof range === 'string' ? { day: range, low: 0, high: Number.MAX_VALUE } : range;

/** The main process keeps the ranges for the desktop program, whose page storage ends with the run. */
const load = async (ranges: Ranges): Promise<void> => {
  const bridge = ipcBridge();
  const stored: MtmRanges | null = bridge
    ? await bridge.invoke('get-mtm-ranges').catch(() => ({}))
    : getStoredValue(storedMtmRanges);
  for (const [id, range] of Object.entries(stored ?? {})) {
    const { day, low, high } = readRange(range);
    if (day !== utcDay()) continue;
    widen(ranges.today, Number(id), low, high);
    widen(ranges.kept, Number(id), low, high);
  }
  ranges.isLoaded = true;
};

const rangesOn = perPage(() => {
  const ranges: Ranges = { today: new Map(), kept: new Map(), isLoaded: false };
  void load(ranges);
  return ranges;
});

const keep = ({ today, kept }: Ranges, accountId: number): void => {
  const range = rangeOf(today, accountId);
  kept.set(accountId, range);
  const bridge = ipcBridge();
  if (bridge) void bridge.invoke('keep-mtm-range', accountId, range);
  else setLocalStorageData(storedMtmRanges, Object.fromEntries(kept));
};

/** Notes an account's MTM while the market is open: before the opening it is still that of the day before. */
export const noteMtm = (cache: QueryClient, accountId: number, mtm: number): void => {
  if (isMarketOpen()) widen(rangesOn(cache).today, accountId, mtm);
};

/** Whether a level on an account's MTM acts today: only once today's MTM has stood where the level is not reached. */
export const actsToday = (
  cache: QueryClient,
  accountId: number,
  isReached: (mtm: number) => boolean,
): boolean => {
  const ranges = rangesOn(cache);
  const hasStoodBefore = ({ low, high }: MtmRange) => !isReached(low) || !isReached(high);
  const acts = hasStoodBefore(rangeOf(ranges.today, accountId));
  // The MTM makes new highs every second, so a range is stored only when a level acts because of it.
  if (acts && !hasStoodBefore(rangeOf(ranges.kept, accountId))) keep(ranges, accountId);
  return acts;
};

/** The notices of levels that do not act yet, by the `teller` that has shown them. */
const noticesOn = perPage(() => new Map<string, Map<string, SnackbarKey>>());

/** Shows these notices of levels that do not act yet, and closes those that the same `teller` no longer gives. */
export const nameWaiting = (
  cache: QueryClient,
  teller: string,
  texts: readonly string[],
  brokerId?: string,
): void => {
  // After a reload the page learns only now what the MTM has been.
  if (!rangesOn(cache).isLoaded) return;
  const notices = noticesOn(cache);
  const shown = notices.get(teller) ?? new Map<string, SnackbarKey>();
  notices.set(teller, shown);
  for (const [text, notice] of shown) {
    if (texts.includes(text)) continue;
    closeSnackbar(notice);
    shown.delete(text);
  }
  for (const text of texts)
    if (!shown.has(text))
      shown.set(text, enqueueSnackbar(text, { variant: 'warning', brokerId, persist: true }));
};
