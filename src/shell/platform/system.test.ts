import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { openExternal } from './system';

vi.mock('node:timers/promises', { spy: true });

afterEach(() => vi.unstubAllEnvs());

it.each(['file:///etc/passwd', 'javascript:alert(1)', '--help'])('never opens %s', async (address) => {
  await expect(openExternal(address)).rejects.toThrow();
});

describe.runIf(process.platform === 'linux')("the system's opener", () => {
  const openWith = async (script: string) => {
    const folder = mkdtempSync(join(tmpdir(), 'pavona-opener-'));
    writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
    vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
    await openExternal('https://broker.test/').finally(() => rmSync(folder, { recursive: true }));
  };

  it('may stay as the browser that it has opened', () => openWith('exec sleep 4'));

  it('fails aloud', async () => {
    // On a busy machine even a failure may take longer than an opener is given.
    vi.mocked(wait).mockReturnValueOnce(new Promise(() => {}));
    await expect(openWith('exit 3')).rejects.toThrow('The system has no program that opens this address.');
  });
});
