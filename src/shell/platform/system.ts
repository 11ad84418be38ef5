import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as wait } from 'node:timers/promises';

const OPENS_WITHIN = 2000;

/** Opens an address with the program that the system has for its scheme. Settles when the system has taken it. */
export const openExternal = async (address: string): Promise<void> => {
  // A parsed address begins with its scheme, so no program can take it for an option.
  const { href, protocol } = new URL(address);
  if (['file:', 'javascript:', 'data:'].includes(protocol)) throw new Error('This address is not opened.');
  const [program, ...options] = OPENERS[process.platform] ?? ['xdg-open'];
  // On some systems the opener becomes the browser, which must neither delay the answer nor end with this program.
  const opener = spawn(program!, [...options, href], {
    // The user's own browser keeps the time zone of his computer.
    env: { ...process.env, TZ: undefined },
    stdio: 'ignore',
    detached: process.platform !== 'win32',
    windowsHide: true,
  });
  opener.unref();
  const [exitCode] = await Promise.race([once(opener, 'exit'), wait(OPENS_WITHIN, [0], { ref: false })]);
  if (exitCode !== 0) throw new Error('The system has no program that opens this address.');
};

const OPENERS: Partial<Record<NodeJS.Platform, string[]>> = {
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
  darwin: ['open'],
};

/** Keeps the system awake for as long as this process lives. */
export const blockSuspension = (): void => {
  const [program, ...options] = SLEEP_BLOCKERS[process.platform] ?? linuxSleepBlocker();
  const warn = (reason: string) =>
    console.warn(`The computer may go to sleep, and no stop loss acts then: ${reason}`);
  // Detached, so that Ctrl-C does not end the blocker first. The blocker ends by itself after this process.
  spawn(program!, options, {
    stdio: 'ignore',
    detached: process.platform !== 'win32',
    windowsHide: true,
  })
    .on('error', ({ message }) => warn(message))
    .on('exit', () => warn(`${program} does not keep it awake`));
};

const linuxSleepBlocker = () => [
  'systemd-inhibit',
  '--what=sleep:idle',
  '--who=Pavona',
  '--why=Trading rules are running',
  'tail',
  `--pid=${process.pid}`,
  '--follow',
  '/dev/null',
];

const SLEEP_BLOCKERS: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: ['caffeinate', '-i', '-w', String(process.pid)],
  win32: [
    'powershell',
    '-NoProfile',
    '-Command',
    `$power = Add-Type -PassThru -Name Power -Namespace Pavona -MemberDefinition '
      [DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint state);'
    # The system is required, until further notice.
    $power::SetThreadExecutionState([uint32]2147483649) | Out-Null
    Wait-Process -Id ${process.pid}`,
  ],
};
