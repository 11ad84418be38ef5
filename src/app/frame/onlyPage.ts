/** A page that is being reloaded lets go within moments. */
const LETS_GO_WITHIN_MS = 1000;

/**
 * Settles once no other page of this browser runs the program: two would each carry out the stop losses that they share.
 * Until this page has ended, the next one waits.
 */
export const becomeOnlyPage = (onWaiting: () => void): Promise<void> =>
  new Promise((settle) => {
    if (!navigator.locks) return settle();
    const waiting = setTimeout(onWaiting, LETS_GO_WITHIN_MS);
    // The browser keeps a page that was left, for "Back", and would keep its lock: all others waited for one that stands still.
    const leaving = new AbortController();
    addEventListener('pagehide', () => leaving.abort(), { once: true });
    // What was under way has been handed on by then.
    addEventListener('pageshow', ({ persisted }) => persisted && location.reload());
    const runAlone = () => {
      clearTimeout(waiting);
      settle();
      return new Promise((end) => leaving.signal.addEventListener('abort', end));
    };
    navigator.locks.request('pavona', { signal: leaving.signal }, runAlone).catch(console.error);
  });
