/** What tests and measurements in a real browser call. */
export { QueryClient } from '@tanstack/react-query';
export { openDB } from 'idb';
export { applyDeploymentSettings } from '../deployment';
export { openMtmDb } from '../history/historyDatabase';
export { indexLists, loadInstrumentFiles } from '../instruments/instrumentFiles';
export * from '../page';

/** Starts a regular flush, and returns the flush itself so that a test can call it at once. */
export const flushOf = (start: () => () => void): { flush: () => Promise<void>; stop: () => void } => {
  const { setInterval } = window;
  let flush = async () => {};
  window.setInterval = ((run: typeof flush) => {
    flush = run;
  }) as never;
  const stop = start();
  window.setInterval = setInterval;
  return { flush, stop };
};
