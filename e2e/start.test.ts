import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest';
import { pause } from '../src/model';
import { isBuilt, removeFolder, until } from './harness';

const home = mkdtempSync(join(tmpdir(), 'pavona-home-'));
const userData = join(home, 'user-data');
const browser = join(home, 'browser');
beforeAll(async () => {
  writeFileSync(browser, `#!/bin/sh\nexec '${process.env.PAVONA_BROWSER}' --headless=new "$@"\n`, {
    mode: 0o755,
  });
  await isBuilt;
});
afterAll(() => removeFolder(home));

/** What "npm start" and a link run. */
const start = (screen: string, ...values: string[]) => {
  const program = spawn(process.execPath, [join(import.meta.dirname, '../scripts/start.mjs'), ...values], {
    env: {
      ...process.env,
      HOME: home,
      XDG_DATA_HOME: home,
      DISPLAY: screen,
      WAYLAND_DISPLAY: '',
      PAVONA_USER_DATA: userData,
      PAVONA_BROWSER: browser,
    },
    stdio: ['ignore', 'pipe', 'pipe'],
    // In a process group of its own, as a terminal starts it.
    detached: true,
  });
  const output: string[] = [];
  for (const stream of [program.stdout, program.stderr])
    stream.setEncoding('utf8').on('data', (text) => output.push(text));
  return { program, output };
};

it.each<{ moment: string; screen: string; isReached: (output: string) => boolean }>([
  { moment: 'while the market starts', screen: ':0', isReached: () => true },
  { moment: 'when its first window opens', screen: ':0', isReached: () => readdirSync(userData).length > 0 },
  { moment: 'without a screen', screen: '', isReached: (output) => output.includes('?key=') },
])('takes all that it has started with it, $moment', async ({ screen, isReached }) => {
  const { program, output } = start(screen);
  onTestFinished(() => void program.kill('SIGKILL'));
  const closed = once(program, 'close');
  await pause(300);
  await until(() => isReached(output.join('')));
  program.kill('SIGTERM');
  // Comes only after the last process that could write to the terminal.
  await closed;
  expect(output.join('')).not.toContain('could not start');
});

it.runIf(process.platform !== 'win32')('ends in order when its terminal is closed', async () => {
  const { program } = start(':0');
  onTestFinished(() => void program.kill('SIGKILL'));
  const closed = once(program, 'close');
  const openRuns = () =>
    readdirSync(userData).filter((run) => existsSync(join(userData, run, 'Local State')));
  await until(() => openRuns().length > 0);
  process.kill(-program.pid!, 'SIGHUP');
  await closed;
  expect(openRuns()).toEqual([]);
});

it.runIf(process.platform === 'linux')('names the market, and hides the link that started it', async () => {
  const { program, output } = start('', 'pavona://login?token=secret');
  const closed = once(program, 'close');
  onTestFinished(async () => void (program.kill() && (await closed)));
  await until(() => output.join('').includes('?key='));
  expect(output.join('')).toMatch(/steered at http:\/\/127\.0\.0\.1:\d+/);
  expect(readFileSync(`/proc/${program.pid}/cmdline`, 'utf8')).not.toContain('secret');
});
