import { appendFile, mkdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { now } from '../model/clock';
import type { LogEntry } from '../shell/logging/channels';
import type { Platform } from '../shell/platform';
import { registerGroup } from './registerGroup';

/** One entry. In the file it is a line that ends in a blank, followed by two empty lines. */
export const formatLogLine = ({ message, level }: LogEntry): string =>
  `[${new Date(now()).toISOString()}] [${level.toUpperCase()}] ${message} \n\n`;

const madeFolders = new Set<string>();

const ensureLogDirectory = async (path: string) => {
  const folder = dirname(path);
  if (madeFolders.has(folder)) return;
  await mkdir(folder, { recursive: true, mode: 0o700 });
  madeFolders.add(folder);
};

/** Lines that wait, by file, while an earlier write to the same file is on its way. */
const waitingLines = new Map<string, string[]>();

/** Appends the lines soon. The lines of many calls are written together. */
export const appendAsync = async (path: string, lines: string[]): Promise<void> => {
  if (lines.length === 0) return;
  const waiting = waitingLines.get(path);
  if (waiting) {
    waiting.push(...lines);
    return;
  }

  const queue = [...lines];
  waitingLines.set(path, queue);
  while (queue.length > 0) {
    const text = `${queue.splice(0).join('\n')}\n`;
    try {
      await ensureLogDirectory(path);
      await appendFile(path, text, { mode: 0o600 });
    } catch (error) {
      console.error('[appendAsync] failed:', error);
    }
  }
  waitingLines.delete(path);
};

/** The log files outlive the run, so they stand in the user's home folder. */
export const loggerEvent = (platform: Platform): boolean =>
  registerGroup('loggerEvent', () => {
    const folder = join(homedir(), 'AppLogs');
    const appLog = join(folder, 'pavona.log');

    platform.listen('log-message', (_, entry) => void appendAsync(appLog, [formatLogLine(entry)]));
    platform.listen('log-batch', (_, entries) => void appendAsync(appLog, entries.map(formatLogLine)));
    platform.listen(
      'socket-message',
      (_, entry) => void appendAsync(join(folder, 'socketLog.log'), [formatLogLine(entry)]),
    );
    platform.listen(
      'binary-socket-message',
      (_, ...entries) => void appendAsync(join(folder, 'binarySocketLog.log'), entries.map(formatLogLine)),
    );
  });
