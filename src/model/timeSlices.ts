/** Work of a page that must not hold up clicks and prices for longer than this. */
const SLICE_MS = 8;

let sliceEnd = 0;

/** Resolves once everything that waits already has had its turn. Chromium has tasks without a timer's delay. */
export const nextTask = (): Promise<void> =>
  'scheduler' in globalThis ? scheduler.postTask(() => {}) : new Promise((resolve) => setTimeout(resolve));

/** Resolves once the page has nothing else to do. */
export const whenIdle = (): Promise<void> =>
  'scheduler' in globalThis ? scheduler.postTask(() => {}, { priority: 'background' }) : nextTask();

/** Awaited between the steps of long work: lets the page go on when all such work together has had its slice. */
export const pauseWhenDue = async (): Promise<void> => {
  if (performance.now() > sliceEnd) {
    await nextTask();
    sliceEnd = performance.now() + SLICE_MS;
  }
};
