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
    void navigator.locks.request('pavona', () => {
      clearTimeout(waiting);
      settle();
      return new Promise(() => {});
    });
  });
