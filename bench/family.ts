import type { Page } from 'puppeteer-core';
import { openDesktop, until } from '../e2e/harness';
import { signIn } from '../e2e/signIn';
import { type Figure, median } from './testing/figure';
import { enlargeFamily } from './testing/largeFamily';
import { movePrices, watchFrames } from './testing/livePrices';

const ACCOUNTS = 20;
const POSITIONS = 60;
const SECONDS = 10;

/**
 * Runs in the main page. A round lasts from the answer that the window is open to the end of the send; the send alone
 * is the barest way to get the same record there.
 */
const timeRounds = async (seconds: number) => {
  const bridge = ipcBridge as { invoke: (...call: unknown[]) => unknown; send: (...call: unknown[]) => void };
  const { invoke, send } = bridge;
  const rounds: { round: number; send: number }[] = [];
  let begunAt = 0;
  bridge.invoke = async (...call) => {
    const answer = await invoke(...call);
    if (call[0] === 'is-position-window-open') begunAt = performance.now();
    return answer;
  };
  bridge.send = (...call) => {
    const sentAt = performance.now();
    send(...call);
    const endedAt = performance.now();
    if (call[0] === 'position-window-data' && begunAt)
      rounds.push({ round: endedAt - begunAt, send: endedAt - sentAt });
  };
  await new Promise((settle) => setTimeout(settle, seconds * 1000));
  Object.assign(bridge, { invoke, send });
  return rounds;
};

const countRows = (window: Page) => window.$$eval('.positions tbody tr', (rows) => rows.length);

/** The positions window with twenty accounts of sixty positions, all expanded, while their prices move. */
export const family = async (): Promise<Figure[]> => {
  const desktop = await openDesktop();
  const { mainPage } = desktop;
  const [primary] = enlargeFamily(desktop, ACCOUNTS, POSITIONS);
  await mainPage.setViewport({ width: 1920, height: 1080 });
  await signIn(desktop, 1);
  await mainPage.locator('[aria-label="Open Position for all brokers"]').click();
  const window = await desktop.window('brokerPositions');
  await window.setViewport({ width: 1920, height: 1080 });
  await window.waitForFunction(
    (count) => document.querySelectorAll('.account').length === count,
    {},
    ACCOUNTS,
  );
  await window.locator('::-p-xpath(//button[.="Expand All"])').click();
  await until(async () => (await countRows(window)) === ACCOUNTS * POSITIONS);

  const stopPrices = movePrices(desktop, primary!);
  await window.evaluate(watchFrames, 2);
  const [rounds, frames] = await Promise.all([
    mainPage.evaluate(timeRounds, SECONDS),
    window.evaluate(watchFrames, SECONDS),
  ]);
  stopPrices();
  await desktop.stop();
  const name = 'Positions window, 20 accounts of 60 positions';
  return [
    {
      name: `${name}: a round over its send`,
      value: median(rounds.map(({ round, send }) => round / send)),
      unit: 'x',
      atMost: 1.5,
    },
    { name: `${name}: a round`, value: median(rounds.map(({ round }) => round)), unit: 'ms' },
    { name: `${name}: longest pause`, value: frames.longestPause, unit: 'ms', atMost: 50 },
  ];
};
