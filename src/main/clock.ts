import { execFile } from 'node:child_process';
import { now } from '../model/clock';
import { deployment } from '../model/deployment';
import type { Platform } from '../shell/platform';
import type { SyncTimeResult, SystemPrivileges } from '../shell/records';

const REFERENCE_CLOCK_TIMEOUT = 10_000;

/** The reference clock's time, in milliseconds since 1970; this computer's when it does not answer. */
export const fetchServerTime = async (): Promise<number> => {
  try {
    const reply = await fetch(deployment().shell.referenceClockUrl, {
      method: 'HEAD',
      signal: AbortSignal.timeout(REFERENCE_CLOCK_TIMEOUT),
    });
    return Date.parse(reply.headers.get('date') ?? '') || now();
  } catch {
    return now();
  }
};

interface CommandResult {
  exitCode: number;
  errorOutput: string;
}

type RunCommand = (command: string, values: string[]) => Promise<CommandResult>;

const runCommand: RunCommand = (command, values) =>
  new Promise((resolve) => {
    execFile(command, values, { windowsHide: true }, (error, _, errorOutput) => {
      const exitCode = error ? (typeof error.code === 'number' ? error.code : 1) : 0;
      resolve({ exitCode, errorOutput });
    });
  });

const isWindows = process.platform === 'win32';

/** Asks for the computer's sessions, which Windows lists only for an administrator. */
export const getSystemPrivileges = async (): Promise<SystemPrivileges> => ({
  isWindows,
  isAdmin: isWindows && (await runCommand('net', ['session'])).exitCode === 0,
});

/** Sets the time zone to India's and lets Windows set the clock anew. */
export const attemptSyncTime = async (run = runCommand, onWindows = isWindows): Promise<SyncTimeResult> => {
  if (!onWindows) return { ok: false, message: 'Auto-fix is only supported on Windows.' };

  const timeZone = await run('tzutil', ['/s', 'India Standard Time']);
  const resync = await run('w32tm', ['/resync']);
  if (timeZone.exitCode === 0 && resync.exitCode === 0)
    return {
      ok: true,
      message: 'Time zone set to India and Windows time resync triggered. Please re-check.',
    };

  const errors = [timeZone.errorOutput, resync.errorOutput].filter(Boolean).join(' ');
  const advice = 'Could not auto-fix. Please run as Administrator or sync manually in Windows settings.';
  return { ok: false, message: `${advice} ${errors}`.trim() };
};

export const openTimeSettings = (platform: Platform): Promise<void> =>
  platform.openExternal(isWindows ? 'ms-settings:dateandtime' : deployment().shell.timeHelpUrl);
