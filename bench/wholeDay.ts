import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { openSideWindow, type SideWindow, sideWindows } from '../e2e/dayHands';
import { armEveryRule, farLevels } from './testing/everyRule';
import type { Figure } from './testing/figure';
import { frameFigures, framesUnderPrices, movePrices } from './testing/livePrices';
import { openSixtyPositions } from './testing/sixtyPositions';
import { threadTimeRatio } from './testing/threadTime';

/** Seconds of the market in one of ours: the day takes about three minutes. */
const FAST = 120;
const ORDER_EVERY = 5 * 60_000;

const today = (time: string): number => new Date(`2026-08-10T${time}`).getTime();

/** The program at the opening bell, with sixty positions and every kind of rule armed. */
const openArmed = async () => {
  const { desktop, client } = await openSixtyPositions(farLevels);
  const { clock } = desktop.sandbox;
  clock.stand();
  const { length } = client.orders;
  await armEveryRule(desktop);
  clock.jump(today('09:15'));
  clock.run();
  return { desktop, client, hasFired: () => client.orders.length > length };
};

export const everyRule = async (): Promise<Figure[]> => {
  const { desktop, client, hasFired } = await openArmed();
  const frames = await framesUnderPrices(desktop, client);
  const threadTime = await threadTimeRatio(desktop, client);
  await desktop.stop();
  if (hasFired()) throw new Error('A rule has fired, and was not armed to the end.');
  return [
    ...frameFigures('Chain, 60 positions, every rule, 5,000 prices a second', frames),
    {
      name: "The page's CPU time for a batch there, over writing its texts alone",
      value: threadTime,
      unit: 'x',
      atMost: 1.6,
    },
  ];
};

/** Bytes of the page's objects, elements and buffers that a collection leaves. */
const memoryOf = async (page: Page): Promise<number> => {
  const session = await page.createCDPSession();
  await session.send('HeapProfiler.collectGarbage');
  const { usedSize, embedderHeapUsedSize, backingStorageSize } = await session.send('Runtime.getHeapUsage');
  await session.detach();
  return usedSize + embedderHeapUsedSize + backingStorageSize;
};

/** A fast day with all rules armed, all windows open, and every five minutes an order that eight accounts copy. */
export const fastDay = async (): Promise<Figure[]> => {
  const { desktop, client } = await openArmed();
  const { mainPage: page, sandbox } = desktop;
  const { clock, market } = sandbox;
  for (const name of Object.keys(sideWindows)) await openSideWindow(desktop, name as SideWindow);
  await page.bringToFront();

  const contract = market.contract('NIFTY 11AUG2026 CE 25200')!;
  let orders = 0;
  const tradeUntil = async (time: string) => {
    clock.run(FAST);
    while (clock.now() < today(time)) {
      const side = orders++ % 2 ? 'SELL' : 'BUY';
      client.place({ contract, side, quantity: 130, limitPrice: 0, triggerPrice: 0, tag: '' });
      await wait(Math.min(ORDER_EVERY, today(time) - clock.now()) / FAST);
    }
    clock.stand();
    return memoryOf(page);
  };
  const stopPrices = movePrices(desktop, client);
  const early = await tradeUntil('09:45');
  const late = await tradeUntil('15:30');
  stopPrices();
  await desktop.stop();
  const name = "Page's memory at the close of a fast day, over that at 09:45";
  return [{ name, value: late / early, unit: 'x', atMost: 1.5 }];
};
