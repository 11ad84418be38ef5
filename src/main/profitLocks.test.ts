import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { keepProfitLock, readProfitLocks } from './profitLocks';

it('keeps the last day of each account, and begins anew after a broken file', () => {
  const home = mkdtempSync(join(tmpdir(), 'pavona-locks-'));
  vi.stubEnv('HOME', home);
  expect(readProfitLocks()).toEqual({});
  const [monday, tuesday] = ['2026-08-10', '2026-08-11'].map((day) => ({ day, low: 0, high: 5100 }));
  keepProfitLock(1, monday!);
  keepProfitLock(2, monday!);
  keepProfitLock(1, tuesday!);
  expect(readProfitLocks()).toEqual({ 1: tuesday, 2: monday });

  vi.spyOn(console, 'error').mockReturnValueOnce();
  writeFileSync(join(home, '.pavona', 'profit-locks.json'), '{"1');
  expect(readProfitLocks()).toEqual({});
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});
