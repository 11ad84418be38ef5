/** The longest time for which a page's background work may hold up clicks and prices. */
const SLICE_MS = 8;

let sliceEnd = 0;

/** Resolves once all work that waits already has had its turn. Chromium's scheduler spares a timer's delay. */
export const nextTask = (): Promise<void> =>
  'scheduler' in globalThis ? scheduler.postTask(() => {}) : new Promise((resolve) => setTimeout(resolve));

/** Resolves once the page has nothing else to do. */
export const whenIdle = (): Promise<void> =>
  'scheduler' in globalThis ? scheduler.postTask(() => {}, { priority: 'background' }) : nextTask();

/** Await this between the steps of long work. The page goes on once all long work together has used up its slice. */
export const pauseWhenDue = async (): Promise<void> => {
  if (performance.now() > sliceEnd) {
    await nextTask();
    sliceEnd = performance.now() + SLICE_MS;
  }
};
