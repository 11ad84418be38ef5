import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { blockSuspension, openExternal } from './system';

vi.mock('node:timers/promises', { spy: true });

afterEach(() => vi.unstubAllEnvs());

it.each(['file:///etc/passwd', 'javascript:alert(1)', '--help'])('never opens %s', async (address) => {
  await expect(openExternal(address)).rejects.toThrow();
});

/** Replaces a program of the system by this script while `deed` runs. */
const withProgram = async (name: string, script: string, deed: () => Promise<unknown>) => {
  const folder = mkdtempSync(join(tmpdir(), 'pavona-system-'));
  writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
  await deed().finally(() => rmSync(folder, { recursive: true }));
};

describe.runIf(process.platform === 'linux')("the system's opener", () => {
  const openWith = (script: string) =>
    withProgram('xdg-open', script, () => openExternal('https://broker.test/'));

  it('may stay as the browser that it has opened', () => openWith('exec sleep 4'));

  it("takes no time zone of the program's along to that browser", () => {
    vi.stubEnv('TZ', 'Asia/Kolkata');
    return openWith('test -z "$TZ"');
  });

  it('fails aloud', async () => {
    // On a busy machine even a failure may take longer than an opener is given.
    vi.mocked(wait).mockReturnValueOnce(new Promise(() => {}));
    await expect(openWith('exit 3')).rejects.toThrow('The system has no program that opens this address.');
  });
});

it.runIf(process.platform === 'linux')('says that the system refuses to stay awake', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  await withProgram('systemd-inhibit', 'exit 1', async () => {
    blockSuspension();
    await vi.waitFor(() =>
      expect(warn).toHaveBeenCalledWith(expect.stringContaining('The computer may go to sleep')),
    );
  });
});
