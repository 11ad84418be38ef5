import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { expect, it } from 'vitest';

it.runIf(process.platform === 'linux').each(['start', 'test'])(
  'says that there is no browser before "npm %s" installs or builds anything',
  (command) => {
    const env = { DISPLAY: ':0', PATH: '' };
    const { status, stderr } = spawnSync(process.execPath, [join(import.meta.dirname, `${command}.mjs`)], {
      env,
    });
    expect([status, String(stderr)]).toEqual([
      1,
      expect.stringMatching(/^Pavona opens its windows with .+\n$/),
    ]);
  },
);
