/** A page that is being reloaded lets go of its lock within this time. */
const LETS_GO_WITHIN_MS = 1000;

/**
 * Settles once no other page of this browser runs the program, because two would each carry out the stop losses that
 * they share. The next page waits until this one has ended.
 */
export const becomeOnlyPage = (onWaiting: () => void): Promise<void> =>
  new Promise((settle) => {
    if (!navigator.locks) return settle();
    const waiting = setTimeout(onWaiting, LETS_GO_WITHIN_MS);
    // The browser keeps a page that the user has left, for "Back". If it kept its lock, all other pages would wait for
    // one that stands still.
    const leaving = new AbortController();
    addEventListener('pagehide', () => leaving.abort(), { once: true });
    // When such a page comes back, another one may have gone on with what was under way.
    addEventListener('pageshow', ({ persisted }) => persisted && location.reload());
    const runAlone = () => {
      clearTimeout(waiting);
      settle();
      return new Promise((end) => leaving.signal.addEventListener('abort', end));
    };
    navigator.locks.request('pavona', { signal: leaving.signal }, runAlone).catch(console.error);
  });
