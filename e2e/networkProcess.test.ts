import { expect, it } from 'vitest';
import { pause } from '../src/model';
import { openSideWindow, shownPositions } from './dayHands';
import { isUncovered, loadsAfter } from './eyes';
import { openDesktop, until } from './harness';
import { click } from './mouse';
import { signIn } from './signIn';

it("goes on trading when the engine's network process has crashed", async () => {
  const desktop = await openDesktop();
  const { mainPage: page, browser } = desktop;
  const engine = await browser.target().createCDPSession();
  const networkProcess = async () => {
    const { processInfo } = await engine.send('SystemInfo.getProcessInfo');
    return processInfo.find(({ type }) => type.includes('NetworkService'))?.id;
  };
  /** What is asked for before the engine has started another process gets no answer. */
  const crash = async () => {
    const before = await networkProcess();
    process.kill(before!, 'SIGKILL');
    await until(async () => ![undefined, before].includes(await networkProcess()));
    // A page that had not loaded whole by then is loaded again, at most a second later.
    await pause(1500);
    await until(() => page.evaluate(() => document.readyState === 'complete').catch(() => false));
  };
  const reload = () => loadsAfter(page, () => page.evaluate(() => location.reload()));
  // The engine has not written a cookie to its disk yet.
  await crash();
  await reload();
  await page.setViewport({ width: 1920, height: 1080 });
  await signIn(desktop, 1);
  await click(page, '[aria-label="Sell 24500 straddle"]');
  await expect.poll(() => shownPositions(page)).toHaveLength(2);

  await crash();
  await isUncovered(await openSideWindow(desktop, 'brokerPositions'));
  await reload();
  await expect.poll(() => shownPositions(page)).toHaveLength(2);
  await click(page, '[aria-label="Sell 24500 straddle"]');
  const { orders } = desktop.sandbox.exchange.account('XTS1');
  await expect.poll(() => orders.length).toBe(4);

  // What a page still waits for then never comes, and the page is loaded again.
  for (const moment of [20, 60, 100, 140]) {
    await page.evaluate(() => void setTimeout(() => location.reload()));
    await pause(moment);
    process.kill((await networkProcess())!, 'SIGKILL');
    await pause(3000);
    await until(async () => (await shownPositions(page)).length === 2);
  }
  await desktop.stop();
});
