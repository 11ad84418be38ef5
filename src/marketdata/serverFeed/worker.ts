import { createBatch } from '../batch';
import type { EquilibriumPriceRecord, OpenInterestRecord } from '../records';

export type FeedRecord = OpenInterestRecord & EquilibriumPriceRecord;

/** By option symbol or index name. */
export type FeedEntries = [key: string, record: FeedRecord][];

export type ServerWorkerMessage = { type: 'init' } | { type: 'json'; data: string } | { type: 'disconnect' };

/** Reads the messages of the server feed outside the page's thread. */
export const createServerWorker = (
  answer: (message: { type: 'batch_update'; updates: FeedEntries }) => void,
) => {
  const records = createBatch<string, FeedRecord>((updates) => answer({ type: 'batch_update', updates }));

  return (message: ServerWorkerMessage): void => {
    if (message.type === 'init') records.start();
    else if (message.type === 'json') {
      for (const [key, record] of readFeeds(message.data)) records.set(key, record);
    } else if (message.type === 'disconnect') {
      records.stop();
      records.clear();
    }
  };
};

const readFeeds = (text: string): FeedEntries => {
  if (!text || text === 'ping' || text === 'pong') return [];
  try {
    const feeds: Record<string, FeedRecord | null> = JSON.parse(text).feeds ?? {};
    return Object.entries(feeds).flatMap(([key, record]) => (record ? [[key, record]] : []));
  } catch (error) {
    console.error('Server Worker JSON parsing error:', error);
    return [];
  }
};
