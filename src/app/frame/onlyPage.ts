/**
 * Settles once no other page of this browser runs the program: two on one store would each carry out its stop losses.
 * The page before a reload lets go within moments.
 */
export const becomeOnlyPage = (): Promise<void> =>
  new Promise((settle) => {
    if (!navigator.locks) return settle();
    void navigator.locks.request('pavona', () => {
      settle();
      // Held until the page goes.
      return new Promise(() => {});
    });
  });
