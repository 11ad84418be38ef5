import { createBatch } from '../batch';
import type { PriceBatch } from '../records';
import type { BatchUpdate } from '../xts/worker';
import { parseAngelOneLtpPackets } from './angelOnePackets';

/** What a page in a plain browser tells its worker: every frame, as the socket delivered it. */
export type AngelOneWorkerMessage =
  | { type: 'init' }
  | { type: 'json'; data: string }
  | { type: 'binary'; data: ArrayBuffer }
  | { type: 'disconnect' };

/** Reads AngelOne's frames outside the page's thread. */
export const createAngelOneWorker = (answer: (message: BatchUpdate<PriceBatch>) => void) => {
  const prices = createBatch<number, number>((updates) => answer({ type: 'batch_update', updates }));

  const readJson = (text: string) => {
    try {
      const { token, last_traded_price: price } = JSON.parse(text);
      if (token && price) prices.set(Number(token), Number(price));
    } catch (error) {
      console.error('AngleOne Worker JSON parsing error:', error);
    }
  };

  return (message: AngelOneWorkerMessage): void => {
    if (message.type === 'init') prices.start();
    else if (message.type === 'json') readJson(message.data);
    else if (message.type === 'binary') parseAngelOneLtpPackets(new Uint8Array(message.data), prices.set);
    else {
      prices.stop();
      prices.clear();
    }
  };
};
