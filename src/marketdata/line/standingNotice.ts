import { closeSnackbar, enqueueSnackbar, type SnackbarKey } from 'notistack';
import { useSyncExternalStore } from 'react';

/** Many lines may end at once, and each change of the notice goes into the notification log. */
const REDRAW_MS = 250;

/** Trouble with a "connection" is not told while an ended "session" of the same account explains it. */
type Kind = 'session' | 'connection';

interface Trouble {
  text: string;
  account: string;
  kind?: Kind;
}

/** Why stops cannot act now, by the teller that has found it; the newest trouble comes last. */
const told = new Map<object, Trouble>();
let shown: { key: SnackbarKey; text: string } | undefined;
let planned: ReturnType<typeof setTimeout> | undefined;

/** Whether the trader is told that the account has no session any more. */
export const isSessionMissed = (account: string): boolean =>
  [...told.values()].some((trouble) => trouble.kind === 'session' && trouble.account === account);

const isTold = ({ kind, account }: Trouble): boolean => kind !== 'connection' || !isSessionMissed(account);

/** Accounts with the same trouble share a line. */
const textOf = (troubles: readonly Trouble[]): string => {
  const accounts = new Map<string, Set<string>>();
  for (const { text, account } of troubles.filter(isTold))
    accounts.set(text, (accounts.get(text) ?? new Set()).add(account));
  return [...accounts]
    .map(([text, names]) => `${[...names].join(', ')}: ${text}`)
    .reverse()
    .join('\n');
};

const draw = (): void => {
  clearTimeout(planned);
  planned = undefined;
  const troubles = [...told.values()];
  const newest = troubles.at(-1);
  const text = textOf(troubles);
  if (text === shown?.text) return;
  if (shown) closeSnackbar(shown.key);
  shown = undefined;
  if (!newest) return;
  // The notice before may still be fading, and this one would pass for its double.
  const options = { persist: true, preventDuplicate: false, style: { whiteSpace: 'pre-line' } } as const;
  const key = enqueueSnackbar(text, { variant: 'error', brokerId: newest.account, ...options });
  shown = { key, text };
};

const listeners = new Set<() => void>();
const listen = (listener: () => void) => {
  listeners.add(listener);
  return () => listeners.delete(listener);
};

/** What the notice says, for a message or a window that covers it; empty while all is well. */
export const standingNotice = (): string => textOf([...told.values()]);
export const useStandingNotice = (): string => useSyncExternalStore(listen, standingNotice);

const drawSoon = (): void => {
  for (const listener of listeners) listener();
  if (shown && told.size > 0) planned ??= setTimeout(draw, REDRAW_MS);
  else draw();
};

/**
 * One notice for the whole page says why stops cannot act, and what to do. Each teller has a line in it, which stays
 * until the teller takes it down.
 */
export const createStandingNotice = (kind?: Kind) => {
  const teller = {};
  return {
    /** In the notice, `text` follows the account's name. */
    show: (text: string, account: string): void => {
      const known = told.get(teller);
      if (known?.text === text && known.account === account) return;
      told.delete(teller);
      told.set(teller, { text, account, kind });
      drawSoon();
    },
    takeDown: (): void => {
      if (told.delete(teller)) drawSoon();
    },
  };
};
