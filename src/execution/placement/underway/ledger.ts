import type { QueryClient } from '@tanstack/react-query';
import { perPage, utcDay } from '../../../model';
import type { LedgerPart } from '../../../model/storage/storedKey';
import { userDataKey } from '../../../model/user/keys';
import { logError } from '../../../shell/logging/page';

/** Each user has an entry of his own, which outlives the window: a page may crash, or its user sign out. */
const ENTRY = 'underWay';
/** One writing serves all answers to a ticket. */
const PAUSE_MS = 50;

interface Part {
  /** When it was written. */
  day: string;
  value: unknown;
}

type Parts = Record<string, Part>;

/** What a live page has begun and the next one has to see to its end. Paper orders are over at once. */
interface Ledger {
  entry: string;
  collectors: Map<string, () => unknown>;
  /** What the last page has left of the parts that nobody has taken up yet. */
  left: Parts;
  timer?: ReturnType<typeof setTimeout>;
  /** When it is to be written next, and when it was written last, on the page's clock. */
  dueAt: number;
  writtenAt: number;
  isOver?: boolean;
}

const read = (entry: string): Parts => {
  try {
    return JSON.parse(localStorage.getItem(entry) ?? '{}');
  } catch {
    return {};
  }
};

const ledgerOn = perPage((): { ledger?: Ledger } => ({}));
/** Only this ledger is written: a page that a newer one has followed has nothing to say any more. */
let newest: Ledger | undefined;

const write = (ledger: Ledger): void => {
  ledger.dueAt = Number.POSITIVE_INFINITY;
  ledger.writtenAt = performance.now();
  if (ledger !== newest || ledger.isOver) return;
  const day = utcDay();
  const parts = [...ledger.collectors].map(([name, collect]) => [name, { day, value: collect() }]);
  try {
    localStorage.setItem(ledger.entry, JSON.stringify({ ...ledger.left, ...Object.fromEntries(parts) }));
  } catch (failure) {
    logError('What is under way could not be stored', { failure });
  }
};

const end = (ledger: Ledger): void => {
  write(ledger);
  ledger.isOver = true;
};

const newLedger = (cache: QueryClient): Ledger => {
  const entry = `${ENTRY} ${cache.getQueryData(userDataKey)?.data.user_id ?? ''}`;
  const ledger: Ledger = {
    entry,
    collectors: new Map(),
    left: read(entry),
    dueAt: Number.POSITIVE_INFINITY,
    writtenAt: Number.NEGATIVE_INFINITY,
  };
  newest = ledger;
  addEventListener('pagehide', () => end(ledger), { once: true });
  return ledger;
};

/**
 * To be called before anything trades; a second call for the same part does nothing. Answers what the last page has left
 * of it.
 */
export const openLedger = <Value>(
  cache: QueryClient,
  { name, outlivesNight }: LedgerPart<Value>,
  collect: () => NoInfer<Value>,
): Value | undefined => {
  const page = ledgerOn(cache);
  if (!page.ledger || page.ledger.isOver) page.ledger = newLedger(cache);
  const { collectors, left } = page.ledger;
  if (collectors.has(name)) return undefined;
  collectors.set(name, collect);
  const part = left[name];
  delete left[name];
  return part && (outlivesNight || part.day === utcDay()) ? (part.value as Value) : undefined;
};

const writeSoon = (cache: QueryClient, pause: number): void => {
  const { ledger } = ledgerOn(cache);
  if (!ledger) return;
  const moment = Math.max(performance.now(), ledger.writtenAt + pause);
  if (ledger.dueAt <= moment) return;
  clearTimeout(ledger.timer);
  ledger.dueAt = moment;
  ledger.timer = setTimeout(() => write(ledger), moment - performance.now());
};

/** Writes a change down soon, so that the next page knows of it whatever becomes of this one. */
export const noteChange = (cache: QueryClient): void => writeSoon(cache, PAUSE_MS);

/** Writes down an exit that has just been decided, as soon as its orders have left: the page may crash. */
export const noteExit = (cache: QueryClient): void => writeSoon(cache, 0);

/** Keeps the ledger while `clear` deletes all else that is stored. The page forgets all as well, and writes no more. */
export const keepLedger = (clear: () => void): void => {
  if (newest) end(newest);
  const isKept = ([name]: [string, string]) => name.startsWith(ENTRY);
  const kept = Object.entries<string>({ ...localStorage }).filter(isKept);
  clear();
  for (const [name, text] of kept) localStorage.setItem(name, text);
};
