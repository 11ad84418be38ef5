import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { DeploymentSettings } from '../deployment';
import { type BrowserPage, openBrowserPage, type Tested } from '../testing/browserPage';

declare const tested: Tested;

let browser: BrowserPage;
beforeAll(async () => {
  browser = await openBrowserPage({ model: { storeHashKey: '0123456789ABCDEF0123' } } as DeploymentSettings);
});
afterAll(() => browser?.close());
beforeEach(async () => {
  await browser.reload();
  await browser.page.evaluate(() => tested.deleteMtmDatabase());
});

const DAY = '2026-08-11';

it('keeps enciphered entries over a new start of the page', async () => {
  const { page } = browser;
  await page.evaluate(() => {
    tested.setLocalStorageData({ name: 'orderQuantity', store: 'enciphered' }, 130);
    tested.setLocalStorageData({ name: 'sl_42', store: 'enciphered' }, { data: { value: '150.00' } });
  });
  await browser.reload();
  const stored = await page.evaluate(() => ({
    quantity: tested.getLocalStorageData({ name: 'orderQuantity', store: 'enciphered' }),
    stopLoss: tested.getLocalStorageData({ name: 'sl_42', store: 'enciphered' }),
    text: JSON.stringify(localStorage),
  }));
  expect(stored).toMatchObject({ quantity: 130, stopLoss: { data: { value: '150.00' } } });
  expect(stored.text).not.toContain('150.00');
});

it('reads what another tab stores, in which the trader has gone on', async () => {
  const { page } = browser;
  const valueNow = () =>
    page.evaluate(() => tested.getLocalStorageData({ name: 'sl_42', store: 'enciphered' }));
  await page.evaluate(() => tested.setLocalStorageData({ name: 'sl_42', store: 'enciphered' }, '88.05'));
  const other = await browser.openTab();
  await other.evaluate(() => tested.setLocalStorageData({ name: 'sl_42', store: 'enciphered' }, '120'));
  await other.close();
  await vi.waitFor(async () => expect(await valueNow()).toBe('120'));
});

describe('the history database', () => {
  it('takes the place of one that a newer build has left', async () => {
    const version = await browser.page.evaluate(async () => {
      (await tested.openDB('mtm-db', 4)).close();
      return (await tested.openMtmDb()).version;
    });
    expect(version).toBe(3);
  });

  it('keeps the MTM of each account and day', async () => {
    const points = await browser.page.evaluate(async (day) => {
      await tested.saveMtmHistory(day, '7', [
        { timestamp: 2, mtm: 20 },
        { timestamp: 1, mtm: 10 },
      ]);
      await tested.saveMtmHistory(day, '7', [{ timestamp: 2, mtm: 25 }]);
      await tested.saveMtmHistory(day, '8', [{ timestamp: 1, mtm: 99 }]);
      return tested.loadMtmHistory(day, '7');
    }, DAY);
    expect(points).toEqual([
      { date: DAY, brokerId: '7', timestamp: 1, mtm: 10 },
      { date: DAY, brokerId: '7', timestamp: 2, mtm: 25 },
    ]);
  });

  it('fills the gaps of the index samples from earlier ones, never from later ones', async () => {
    const nine = Date.parse(`${DAY}T03:45:00Z`);
    const sample = { atmStraddle: 210, atmStrike: 24500, vix: 0 };
    const first = { ...sample, timestamp: nine + 10_000, spotPrice: 24510, syntheticPrice: 0 };
    const second = { ...sample, timestamp: nine + 60_000, spotPrice: 0, syntheticPrice: 24530, ceQuote: 110 };
    const samples = await browser.page.evaluate(
      async (day, day1, day2) => {
        await tested.saveIndexMetricsHistory(day, 'NIFTY', [day1, { ...day1, atmStraddle: 215 }, day2]);
        await tested.saveIndexMetricsHistory(day, 'NIFTY', [{ ...day1, atmStraddle: 215 }, day2]);
        return tested.loadIndexMetricsHistory(day, 'NIFTY');
      },
      DAY,
      first,
      second,
    );
    const stored = { ...sample, date: DAY, symbol: 'NIFTY', spotPrice: 24510 };
    expect(samples).toEqual([
      { ...stored, timestamp: nine, atmStraddle: 215, syntheticPrice: 24510 },
      { ...stored, timestamp: nine + 60_000, syntheticPrice: 24530, ceQuote: 110 },
    ]);
  });

  it('moves MTM points under the day of their key and keeps those that come meanwhile', async () => {
    const result = await browser.page.evaluate(async (day) => {
      const cache = new tested.QueryClient();
      const key = (name: string) => [name, day, 7];
      cache.setQueryData(key('mtm-history'), [{ timestamp: 1, mtm: 10 }]);
      const { flush, stop } = tested.flushOf(() => tested.setupMtmPersistenceInterval(cache));
      const flushing = flush();
      cache.setQueryData(key('mtm-history'), (points: object[] = []) => [
        ...points,
        { timestamp: 2, mtm: 20 },
      ]);
      await flushing;
      stop();
      return {
        stored: await tested.loadMtmHistory(day, '7'),
        waiting: cache.getQueryData(key('mtm-history')),
        backup: cache.getQueryData(key('backup-mtm-history')),
      };
    }, DAY);
    expect(result).toEqual({
      stored: [{ date: DAY, brokerId: '7', timestamp: 1, mtm: 10 }],
      waiting: [{ timestamp: 2, mtm: 20 }],
      backup: [{ timestamp: 1, mtm: 10 }],
    });
  });

  it('writes of the index samples only what has changed', async () => {
    const spotPrices = await browser.page.evaluate(async (day) => {
      const sample = (minute: number, spotPrice: number) => ({
        timestamp: minute * 60_000,
        spotPrice,
        atmStraddle: 210,
        atmStrike: 24500,
        syntheticPrice: spotPrice,
        vix: 0,
      });
      const cache = new tested.QueryClient();
      const key = ['index-metrics-history', day, 'NIFTY'];
      const { flush, stop } = tested.flushOf(() => tested.setupIndexMetricsPersistenceInterval(cache));
      cache.setQueryData(key, [sample(1, 24501), sample(2, 24502)]);
      await flush();
      cache.setQueryData(key, [sample(1, 1), sample(2, 24512), sample(3, 24503)]);
      await flush();
      stop();
      return (await tested.loadIndexMetricsHistory(day, 'NIFTY')).map(({ spotPrice }) => spotPrice);
    }, DAY);
    expect(spotPrices).toEqual([24501, 24512, 24503]);
  });

  it('logs notices once, with variant and broker, and hands out the newest first', async () => {
    const result = await browser.page.evaluate(async () => {
      let events = 0;
      window.addEventListener(tested.NOTICE_STORED_EVENT, () => events++);
      const message = 'Broker AB123 is not connected';
      const save = (timestamp: number, variant?: string, text = message) =>
        tested.saveErrorNotification({ message: text, variant, timestamp });
      await save(1000, 'Error');
      await save(1500, 'error');
      await save(2100, 'error');
      await save(2200, 'fatal');
      await save(2300, undefined, ' Order placed ');
      await save(2400, 'info', '  ');
      return {
        events,
        notices: await tested.loadErrorNotifications(),
        newest: await tested.loadErrorNotifications(2),
      };
    });
    expect(result.events).toBe(4);
    expect(result.newest).toHaveLength(2);
    expect(result.notices.map(({ timestamp, variant, brokerId }) => [timestamp, variant, brokerId])).toEqual([
      [2300, 'default', undefined],
      [2200, 'info', 'AB123'],
      [2100, 'error', 'AB123'],
      [1000, 'error', 'AB123'],
    ]);
    expect(result.notices[0]).toMatchObject({ message: 'Order placed', date: '1970-01-01' });
    expect(result.notices[0]?.time).toMatch(/^\d\d:\d\d:02$/);
  });
});
