import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';

it.runIf(process.platform !== 'win32')('ends npm, too, when Ctrl-C cuts off an installation', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'pavona-prepare-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  cpSync(import.meta.dirname, join(folder, 'scripts'), { recursive: true });
  writeFileSync(
    join(folder, 'package-lock.json'),
    '{ "packages": { "node_modules/missing": {"version": "1"} } }',
  );
  // Like npm, it hears the signal and goes on.
  writeFileSync(join(folder, 'npm'), '#!/bin/sh\ntrap "" INT\necho $$\nexec sleep 20\n', { mode: 0o755 });

  const check = spawn(process.execPath, [join(folder, 'scripts/check.mjs')], {
    env: { PATH: `${folder}:${process.env.PATH}` },
  });
  let output = '';
  check.stdout.on('data', (text) => {
    output += text;
  });
  await expect.poll(() => output).toMatch(/\d\n/);
  check.kill('SIGINT');
  await once(check, 'exit');
  expect(() => process.kill(Number(/\d+/.exec(output)), 0)).toThrow('ESRCH');
});
