import { createBatch } from '../batch';
import type { InstrumentId, PriceBatch } from '../records';
import { tickOfJsonEvent } from './events';
import { processXtsBinaryPacket } from './packets';

/** What a page in a plain browser tells its worker: every price message, as the socket delivered it. */
export type XtsWorkerMessage =
  | { type: 'init' }
  | { type: 'json'; data: unknown }
  | { type: 'binary'; data: unknown; isBinaryUpdated: boolean; isBinaryV4: boolean }
  | { type: 'disconnect' };

/** What the worker answers as soon as a move of the market is over, and at the latest every 100 ms. */
export interface BatchUpdate<Entries> {
  type: 'batch_update';
  updates: Entries;
}

/** Reads price messages outside the page's thread. */
export const createXtsWorker = (answer: (message: BatchUpdate<PriceBatch>) => void) => {
  const prices = createBatch<InstrumentId, number>((updates) => answer({ type: 'batch_update', updates }));
  const keep = (id: InstrumentId, price: number) => {
    if (price) prices.set(id, price);
  };

  return (message: XtsWorkerMessage): void => {
    if (message.type === 'init') prices.start();
    else if (message.type === 'json') {
      try {
        const tick = tickOfJsonEvent(message.data);
        if (tick) keep(tick.ExchangeInstrumentID, tick.LastTradedPrice);
      } catch (error) {
        console.error('Worker JSON parsing error:', error);
      }
    } else if (message.type === 'binary') {
      processXtsBinaryPacket(message.data, keep, message.isBinaryUpdated, message.isBinaryV4);
    } else if (message.type === 'disconnect') {
      prices.stop();
      prices.clear();
    }
  };
};
