import { startSandbox } from '../sandbox';
import { openBrowserPage } from '../src/model/testing/browserPage';
import type { Figure } from './testing/figure';

declare const tested: typeof import('../src/rules/testing/tickPage');

/**
 * Time for 100,000 ticks over 5,000 instruments with 200 positions whose stop losses trail, over that of writing
 * the same ticks into the quote cache.
 */
export const rules = async (): Promise<Figure[]> => {
  const sandbox = await startSandbox();
  const entry = new URL('../src/rules/testing/tickPage.ts', import.meta.url).pathname;
  const { page, close } = await openBrowserPage(sandbox.settings, entry);
  const ratio = await page.evaluate(() => tested.compareTicks());
  await close();
  await sandbox.stop();
  return [{ name: 'Ticks with rules armed, over bare cache writes', value: ratio, unit: 'x', atMost: 2 }];
};
