/** What tests and measurements in a real browser call. */
export { QueryClient } from '@tanstack/react-query';
export { openDB } from 'idb';
export { applyDeploymentSettings } from '../deployment';
export { openMtmDb } from '../historyDatabase';
export { loadInstrumentFiles } from '../instrumentFiles';
export * from '../page';
