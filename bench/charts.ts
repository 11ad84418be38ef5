import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { type Desktop, openDesktop } from '../e2e/harness';
import { indexDay, storeIndexDay, storeMtmDay, storeNotices } from '../e2e/storedDay';
import { type MtmPoint, utcDay } from '../src/model';
import { addCharts, drawStoredMtm, setValues, strip, updateEverySecond } from './testing/bareCharts';
import type { Figure } from './testing/figure';
import { movePrices, watchFrames } from './testing/livePrices';
import { openSixtyPositions } from './testing/sixtyPositions';

const POINTS = 22_500;
const SAMPLES = 375;
const LIVE_SECONDS = 30;
const PUSHES_A_SECOND = 4;
const ROUNDS = 7;

const send = ({ mainPage }: Desktop, channel: string, data: object) =>
  mainPage.evaluate(`ipcBridge.send('${channel}', ${JSON.stringify(data)})`);

const choose = async (window: Page, select: string, value: string) => {
  await window.locator(`[aria-label=${select}]`).click();
  await window.locator(`[data-value="${value}"]`).click();
  await window.waitForSelector('[role=listbox]', { hidden: true });
};

const showAllStraddles = async (window: Page) => {
  for (const symbol of ['SENSEX', 'BANKNIFTY', 'NIFTY']) {
    await window.locator(`[role=tab]::-p-text(${symbol})`).click();
    await window.waitForSelector('[role=status]', { hidden: true });
    await window.locator('label ::-p-text(All)').click();
  }
  await choose(window, 'Layout', '1*3');
};

/** The seconds that the window's thread works while it is fed. */
const busyTime = async (window: Page, feed: (push: number) => unknown = () => {}): Promise<number> => {
  await wait(2000);
  const session = await window.createCDPSession();
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  const start = performance.now();
  for (let push = 0; push < LIVE_SECONDS * PUSHES_A_SECOND; push++) {
    await feed(push);
    await wait(start + ((push + 1) * 1000) / PUSHES_A_SECOND - performance.now());
  }
  const { metrics } = await session.send('Performance.getMetrics');
  return metrics.find(({ name }) => name === 'TaskDuration')!.value;
};

/** Whatever else the machine does can only make a round longer. */
const bestOf = async (measure: () => Promise<number>): Promise<number> => {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) times.push(await measure());
  return Math.min(...times);
};

/** Runs in the MTM window: the milliseconds from the next push until its day is painted. */
const timeNextDrawing = async (): Promise<number> => {
  const bridge = globalThis.ipcBridge!;
  const start = await new Promise<number>((pushed) =>
    bridge.on('receive-in-mtmhistory-window', () => pushed(performance.now())),
  );
  await new Promise((changed) =>
    new MutationObserver(changed).observe(document.querySelector('dd')!, {
      subtree: true,
      characterData: true,
    }),
  );
  await new Promise((painted) => requestAnimationFrame(() => setTimeout(painted)));
  return performance.now() - start;
};

/** The MTM window at "1 second" with a whole day behind it. Nobody is signed in: the bench is its feeder. */
export const mtmWindow = async (): Promise<Figure[]> => {
  const desktop = await openDesktop();
  const end = Math.floor(desktop.sandbox.clock.now() / 1000) * 1000;
  const accounts = [1, 2].map((id) =>
    desktop.sandbox.brokerAccount(desktop.sandbox.exchange.open('xts'), id),
  );
  const feedOf = (id: number) => ({
    theme: 'dark',
    primaryBroker: accounts[id - 1],
    brokerData: { data: accounts },
  });
  const push = (id: number, lists = {}) =>
    send(desktop, 'mtmhistory-window-data', { ...feedOf(id), ...lists });
  await send(desktop, 'open-mtmhistory-window', feedOf(2));
  const window = await desktop.window('mtmChartWindow');
  await choose(window, 'Interval', '1 second');
  await storeMtmDay(window, 1, end, POINTS);

  const drawing = await bestOf(async () => {
    await push(2);
    await wait(500);
    const time = window.evaluate(timeNextDrawing);
    await wait(100);
    await push(1);
    return time;
  });
  let lists = { data: [] as MtmPoint[], backupData: [] as MtmPoint[] };
  const busy = await busyTime(window, async (count) => {
    const timestamp = end + (count / PUSHES_A_SECOND) * 1000;
    if (lists.data.length === 10 && timestamp % 1000 === 0) {
      await storeMtmDay(desktop.mainPage, 1, timestamp, 10);
      lists = { data: [], backupData: lists.data };
    }
    if (timestamp % 1000 === 0) lists.data.push({ timestamp, mtm: 150 + (count % 7) });
    await push(1, lists);
  });

  await strip(window);
  await window.evaluate(addCharts, 1, 1, { width: 665, height: 400 });
  const bareDrawing = await bestOf(async () => {
    await window.evaluate(setValues, []);
    await wait(500);
    return window.evaluate(drawStoredMtm, utcDay(end));
  });
  await window.evaluate(updateEverySecond, end / 1000 + LIVE_SECONDS, 1);
  const bareBusy = await busyTime(window);
  await desktop.stop();
  return [
    {
      name: 'MTM window: drawing 22,500 points, over one read and setData',
      value: drawing / bareDrawing,
      unit: 'x',
      atMost: 1.5,
    },
    {
      name: 'MTM window: busy with live points, over one update a point',
      value: busy / bareBusy,
      unit: 'x',
      atMost: 2,
    },
  ];
};

/** Three charts with all series, whose lists change every second. */
export const straddleCharts = async (): Promise<Figure[]> => {
  const desktop = await openDesktop();
  const day = indexDay(24_500, desktop.sandbox.clock.now(), SAMPLES);
  const last = day.at(-1)!;
  const push = (samples?: object[]) => {
    const indexMetrics = { NIFTY: samples, BANKNIFTY: samples, SENSEX: samples };
    return send(desktop, 'spot-window-data', { atmValues: {}, instrumentQuotes: {}, indexMetrics });
  };
  await send(desktop, 'open-spot-window', { theme: 'dark', initialTab: 1 });
  const window = await desktop.window('spotWindow');
  await showAllStraddles(window);
  await push(day);
  const busy = await busyTime(window, (count) =>
    push(count % PUSHES_A_SECOND ? undefined : day.with(-1, { ...last, atmStraddle: 150 + (count % 7) })),
  );

  await strip(window);
  await window.evaluate(addCharts, 3, 4, { width: 340, height: 560 });
  await window.evaluate(
    setValues,
    day.map(({ timestamp, atmStraddle }) => ({ time: timestamp / 1000, value: atmStraddle })),
  );
  await window.evaluate(updateEverySecond, last.timestamp / 1000, 60);
  const bareBusy = await busyTime(window);
  await desktop.stop();
  return [
    {
      name: 'Three straddle charts: busy, over one update a point',
      value: busy / bareBusy,
      unit: 'x',
      atMost: 3,
    },
  ];
};

/** Chain and sixty positions at 5,000 prices a second, at the end of a day and with both windows open. */
export const besideTheWindows = async (): Promise<Figure[]> => {
  const { desktop, client } = await openSixtyPositions();
  const { mainPage: page, sandbox } = desktop;
  const framesUnderLoad = async () => {
    const stopPrices = movePrices(desktop, client);
    await page.evaluate(watchFrames, 1);
    const frames = await page.evaluate(watchFrames, 10);
    stopPrices();
    return frames;
  };
  const alone = await framesUnderLoad();

  await storeMtmDay(page, 1, sandbox.clock.now() - 60_000, POINTS);
  await storeIndexDay(page, sandbox.clock.now(), SAMPLES);
  await storeNotices(page, sandbox.clock.now(), 5000);
  // The recorder takes up the stored day when it starts.
  await page.reload();
  await page.locator('[aria-label="MTM History Graph"]').click();
  await choose(await desktop.window('mtmChartWindow'), 'Interval', '1 second');
  await page.locator('[aria-label="Straddle & Spot Chart"]').click();
  await showAllStraddles(await desktop.window('spotWindow'));
  await page.bringToFront();
  const beside = await framesUnderLoad();
  await desktop.stop();

  const name = 'Positions beside both chart windows';
  return [
    {
      name: `${name}: frames, over those without`,
      value: beside.framesPerSecond / alone.framesPerSecond,
      unit: 'x',
      atLeast: 0.95,
    },
    { name: `${name}: longest pause`, value: beside.longestPause, unit: 'ms', atMost: 50 },
  ];
};
