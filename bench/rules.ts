import { startSandbox } from '../sandbox';
import { openBrowserPage } from '../src/model/testing/browserPage';

declare const tested: typeof import('../src/rules/testing/tickPage');

/**
 * Time for 100,000 ticks over 5,000 instruments with 200 positions whose stop losses trail, over that of writing
 * the same ticks into the quote cache. Aim: 2.
 */
export const rules = async (): Promise<number> => {
  const sandbox = await startSandbox();
  const entry = new URL('../src/rules/testing/tickPage.ts', import.meta.url).pathname;
  const { page, close } = await openBrowserPage(sandbox.settings, entry);
  const ratio = await page.evaluate(() => tested.compareTicks());
  await close();
  await sandbox.stop();
  return ratio;
};
