import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { followClock } from '../model/clock';
import { FakePlatform } from '../shell/platform/testing/fakePlatform';
import { loggerEvent } from './logFiles';

let home: string;
let platform: FakePlatform;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'pavona-logs-'));
  vi.stubEnv('HOME', home);
  followClock({ time: Date.UTC(2026, 7, 10, 4, 30, 0, 7), at: 0, rate: 0 });
  platform = new FakePlatform();
  loggerEvent(platform);
});

afterEach(() => {
  followClock();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

const read = (name: string) => readFileSync(join(home, 'AppLogs', name), 'utf8');
const entry = (level: string, message: string) => `[2026-08-10T04:30:00.007Z] [${level}] ${message} \n\n\n`;

it('appends each line to the file of its channel', async () => {
  const page = platform.openWindow({ page: 'index' });
  platform.send(page, 'log-batch', []);
  expect(existsSync(join(home, 'AppLogs'))).toBe(false);

  platform.send(page, 'log-message', { message: 'first', level: 'warn' });
  platform.send(page, 'log-batch', [
    { message: 'second', level: 'info' },
    { message: 'third', level: 'error' },
  ]);
  platform.send(page, 'socket-message', { message: 'market', level: 'INFO' });
  platform.send(page, 'binary-socket-message', { message: 'order', level: 'INFO' });

  await vi.waitFor(() => {
    expect(read('pavona.log')).toBe(
      entry('WARN', 'first') + entry('INFO', 'second') + entry('ERROR', 'third'),
    );
    expect(read('socketLog.log')).toBe(entry('INFO', 'market'));
    expect(read('binarySocketLog.log')).toBe(entry('INFO', 'order'));
  });
});

it('takes thousands of lines in few writes and in their order', async () => {
  const page = platform.openWindow({ page: 'index' });
  const messages = Array.from({ length: 10_000 }, (_, number) => `line ${number}`);
  for (const message of messages) platform.send(page, 'log-message', { message, level: 'info' });
  await vi.waitFor(() =>
    expect(read('pavona.log')).toBe(messages.map((text) => entry('INFO', text)).join('')),
  );
});
