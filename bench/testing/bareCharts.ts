import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type * as Library from 'lightweight-charts';
import type { Page } from 'puppeteer-core';

declare const LightweightCharts: typeof Library;
declare let bareSeries: Library.ISeriesApi<'Line' | 'Baseline'>[];

const library = join(import.meta.dirname, '../../node_modules/lightweight-charts/dist');

/** Leaves nothing in the window but the chart library. */
export const strip = async (window: Page): Promise<void> => {
  await window.goto(new URL('/blank.html', window.url()).href);
  await window.evaluate(readFileSync(join(library, 'lightweight-charts.standalone.production.js'), 'utf8'));
  await window.evaluate('globalThis.bareSeries = []');
};

/** The functions below run in such a stripped window. */

export const addCharts = (count: number, lines: number, size: { width: number; height: number }): void => {
  const { createChart, BaselineSeries, LineSeries } = LightweightCharts;
  document.body.style.display = 'flex';
  bareSeries = Array.from({ length: count }, () => createChart(document.body, size)).flatMap((chart) =>
    Array.from({ length: lines }, () =>
      lines > 1 ? chart.addSeries(LineSeries) : chart.addSeries(BaselineSeries),
    ),
  );
};

export const setValues = (values: { time: number; value: number }[]): void => {
  for (const series of bareSeries) series.setData(values as Library.LineData[]);
};

export const updateEverySecond = (lastTime: number, secondsABar: number): void => {
  let second = 0;
  setInterval(() => {
    const time = (lastTime + Math.floor(++second / secondsABar) * secondsABar) as Library.Time;
    for (const series of bareSeries) series.update({ time, value: 150 + (second % 7) });
  }, 1000);
};

/** Returns the milliseconds until the stored day is painted. */
export const drawStoredMtm = async (day: string): Promise<number> => {
  const answer = <Value>(request: IDBRequest<Value>) =>
    new Promise<Value>((resolve) => request.addEventListener('success', () => resolve(request.result)));
  const database = await answer(indexedDB.open('mtm-db'));
  const start = performance.now();
  const store = database.transaction('mtm-history').objectStore('mtm-history');
  const points = await answer(store.getAll(IDBKeyRange.bound([day, '1'], [day, '1', Infinity])));
  bareSeries[0]!.setData(
    points.map(({ timestamp, mtm }) => ({ time: (timestamp / 1000) as Library.Time, value: mtm })),
  );
  await new Promise((painted) => requestAnimationFrame(() => setTimeout(painted)));
  return performance.now() - start;
};
