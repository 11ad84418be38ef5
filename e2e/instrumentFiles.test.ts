import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { openDesktop, until } from './harness';
import { signIn } from './signIn';

it('trades by the last good instrument files, which outlast the windows, while the new ones cannot be had', async () => {
  const desktop = await openDesktop();
  const { mainPage: page, sandbox, userData } = desktop;
  await signIn(desktop, 0);
  const kept = join(userData, '../.pavona/instruments');
  await until(() => readdirSync(kept).filter((name) => /^\w+$/.test(name)).length === 9);

  sandbox.faults.set('instruments', { kind: 'refuse', status: 503 });
  await page.reload();
  await page.locator('tr[aria-current]').wait();
  expect(await page.$$eval('tr[aria-current]', (rows) => rows.length)).toBe(1);
  await desktop.stop();
});
