import type { Page } from 'puppeteer-core';
import { utcDay } from '../src/model';
import { until } from './harness';

/** Writes into the history database. A login deletes it, and only the program may make it anew. */
const store = (page: Page, name: string, records: object[]): Promise<unknown> =>
  until(() =>
    page.evaluate(
      (name, records) =>
        new Promise((resolve, reject) => {
          const opening = indexedDB.open('mtm-db');
          opening.onupgradeneeded = () => opening.transaction!.abort();
          opening.onerror = () => reject(opening.error);
          opening.onsuccess = () => {
            const transaction = opening.result.transaction(name, 'readwrite');
            for (const record of records) transaction.objectStore(name).put(record);
            transaction.oncomplete = () => resolve(true);
            transaction.onerror = () => reject(transaction.error);
            opening.result.close();
          };
        }),
      name,
      records,
    ),
  );

/** The same wavy line every time, between -1 and 1. */
const wave = (share: number): number =>
  0.6 * Math.sin(share * 7 - 1) + 0.3 * Math.sin(share * 31) + 0.1 * Math.sin(share * 997);

/** `count` moments, `step` milliseconds apart, of which the last is one step before `end`. */
const momentsBefore = (end: number, count: number, step: number) =>
  Array.from({ length: count }, (_, place) => ({
    date: utcDay(end),
    timestamp: Math.floor(end / step - count + place) * step,
    share: place / count,
  }));

/** A point a second, between -20,000 and 20,000. */
export const storeMtmDay = (page: Page, accountId: number, end: number, count: number) =>
  store(
    page,
    'mtm-history',
    momentsBefore(end, count, 1000).map(({ share, ...moment }) => ({
      ...moment,
      brokerId: String(accountId),
      mtm: Math.round(wave(share) * 2_000_000) / 100,
    })),
  );

/** A sample a minute of an index that ends the day at this level. */
export const indexDay = (level: number, end: number, count: number) =>
  momentsBefore(end, count, 60_000).map(({ share, date, timestamp }) => {
    const spotPrice = Math.round(level * (1 + (wave(share) - wave(1)) / 200));
    const leg = Math.round(level * (0.004 - share / 1000 + wave(share * 2) / 5000));
    const atm = {
      atmStraddle: 2 * leg,
      atmStrike: Math.round(spotPrice / 100) * 100,
      ceQuote: leg,
      peQuote: leg,
    };
    return { date, timestamp, spotPrice, syntheticPrice: spotPrice + 12, vix: 0, ...atm };
  });

export const storeIndexDay = (page: Page, end: number, count: number) =>
  store(
    page,
    'index-metrics-history',
    Object.entries({ NIFTY: 24_500, BANKNIFTY: 55_000, SENSEX: 80_000 }).flatMap(([symbol, level]) =>
      indexDay(level, end, count).map((sample) => ({ ...sample, symbol })),
    ),
  );

export const storeNotices = (page: Page, end: number, count: number) =>
  store(
    page,
    'error-notifications',
    momentsBefore(end, count, 1000).map(({ date, timestamp }, place) => ({
      date,
      timestamp,
      time: new Date(timestamp).toTimeString().slice(0, 8),
      message: `Order ${place} has changed`,
      variant: ['success', 'info', 'warning', 'error'][place % 4],
      ...(place % 3 === 0 && { brokerId: 'XTS1' }),
    })),
  );
