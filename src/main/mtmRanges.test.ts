import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { keepMtmRange, readMtmRanges } from './mtmRanges';

it('keeps the last day of each account, and begins anew after a broken file', () => {
  const home = mkdtempSync(join(tmpdir(), 'pavona-ranges-'));
  vi.stubEnv('HOME', home);
  expect(readMtmRanges()).toEqual({});
  const [monday, tuesday] = ['2026-08-10', '2026-08-11'].map((day) => ({ day, low: 0, high: 5100 }));
  keepMtmRange(1, monday!);
  keepMtmRange(2, monday!);
  keepMtmRange(1, tuesday!);
  expect(readMtmRanges()).toEqual({ 1: tuesday, 2: monday });

  vi.spyOn(console, 'error').mockReturnValueOnce();
  writeFileSync(join(home, '.pavona', 'profit-locks.json'), '{"1');
  expect(readMtmRanges()).toEqual({});
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});
