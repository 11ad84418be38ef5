import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import type { DemoUser, SandboxOptions } from '../sandbox';
import type { ClockReading } from '../src/model/clock';
import type { DeploymentSettings } from '../src/model/deployment';
import { deliverLink, RESTART, startPageServer } from '../src/shell/platform/main';
import { startProgram } from './program';
import { readSettings } from './settingsFile';

/** Where the settings come from, and the clock that the program follows with them. */
interface Surroundings {
  settings: DeploymentSettings;
  clock?: ClockReading;
  onClock(listener: (reading: ClockReading) => void): void;
  end(): void;
}

const programFolder = dirname(dirname(fileURLToPath(import.meta.url)));
const link = process.argv.find((value) => value.startsWith('pavona:'));

/** Aborted by Ctrl-C, a closed terminal or another process. Only a terminal tells the main process to end as well. */
const ending = new AbortController();
const isEnding = () => ending.signal.aborted;

const open = async (browser?: string) => {
  if (link && (await deliverLink(link))) return;
  const settingsFile = process.env.PAVONA_SETTINGS ?? join(programFolder, 'settings.json');
  const isInstalled = process.env.PAVONA_SETTINGS !== undefined || existsSync(settingsFile);
  const surroundings = isInstalled
    ? { settings: readSettings(settingsFile), onClock: () => {}, end: () => {} }
    : await startSandbox(Boolean(browser));
  try {
    if (isEnding()) return;
    if (browser) process.exitCode = await runProgram(surroundings, browser);
    else await servePages(surroundings);
  } finally {
    surroundings.end();
  }
};

const runProgram = async ({ settings, clock, onClock }: Surroundings, browser: string): Promise<number> => {
  for (let startLink = link; ; startLink = undefined) {
    const program = startProgram({ settings, clock, programFolder, browser, link: startLink });
    onClock(program.followClock);
    ending.signal.addEventListener('abort', () => program.process.kill());
    // The program closes its sockets before it ends.
    const [code] = await once(program.process, 'exit');
    if (isEnding()) return 0;
    if (code !== RESTART) return code ?? 1;
  }
};

/** Serves the same pages to a browser on this machine, when there is no screen. */
const servePages = async ({ settings, clock, onClock }: Surroundings) => {
  const address = new URL(settings.app.webAddress || 'http://localhost');
  const isHere = address.hostname === 'localhost' || address.hostname === '127.0.0.1';
  const pageServer = await startPageServer({
    programFolder,
    settings,
    clock,
    host: isHere ? address.hostname : 'localhost',
    port: isHere && address.port ? Number(address.port) : undefined,
  });
  onClock(pageServer.followClock);
  console.log(`There is no screen here. Open this address in a browser:\n${pageServer.address}`);
  if (!isEnding()) await once(ending.signal, 'abort');
  pageServer.stop();
};

interface SandboxLine {
  settings?: DeploymentSettings;
  url?: string;
  users?: DemoUser[];
  clock?: ClockReading;
  mail?: { to: string; text: string };
}

const startSandbox = async (hasScreen: boolean): Promise<Surroundings> => {
  // Brokers send a browser back to the pages, so they have to know the address before the pages are served.
  const pagesPort = hasScreen ? undefined : await reservePort();
  const options: SandboxOptions = pagesPort ? { webAddress: `http://localhost:${pagesPort.number}` } : {};
  const values = [join(programFolder, 'dist/sandbox.js'), JSON.stringify(options)];
  const sandbox = spawn(process.execPath, values, {
    stdio: ['pipe', 'pipe', 'inherit'],
    // The sandbox's market opens by the pages' time of day: that of the program, or that of a plain browser.
    env: hasScreen ? { ...process.env, TZ: 'Asia/Kolkata' } : process.env,
    // Ctrl-C must not end the market before the program.
    detached: true,
  });
  const clockListeners: ((reading: ClockReading) => void)[] = [];
  const started = new Promise<SandboxLine>((settle, fail) => {
    sandbox.once('exit', () => fail(new Error('The sandbox has ended.')));
    createInterface(sandbox.stdout).on('line', (text) => {
      const line: SandboxLine = JSON.parse(text);
      if (line.settings) settle(line);
      else if (line.clock) for (const listener of clockListeners) listener(line.clock);
      if (line.mail) console.log(`Mail to ${line.mail.to}: ${line.mail.text}`);
    });
  });
  const { url, settings, users = [], clock } = await started.finally(pagesPort?.release);
  console.log('No settings.json here: Pavona runs on a simulated market. Sign in as');
  for (const { email, password, purpose } of users) console.log(`  ${email}  ${password}  (${purpose})`);
  console.log(`The market is steered at ${url}, see sandbox/README.md`);
  return {
    settings: settings!,
    clock,
    onClock: (listener) => void clockListeners.push(listener),
    end: () => endSandbox(sandbox),
  };
};

/** A free port that nobody else gets until it is released, not even the sandbox. */
const reservePort = async () => {
  const server = createServer().listen(0);
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  return { number: port, release: () => void server.close() };
};

const endSandbox = (sandbox: ChildProcess) => {
  sandbox.removeAllListeners('exit');
  sandbox.stdin?.end();
};

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => ending.abort());
if (process.env.npm_lifecycle_event === 'start') {
  // When npm is told to end, it tells only its shell, and the shell tells nobody.
  const shell = process.ppid;
  setInterval(() => {
    if (process.ppid !== shell) ending.abort();
  }, 1000).unref();
}

/** Opens the program with this browser. None is given where there is no screen. */
export const launch = (browser?: string): Promise<void> =>
  open(browser).catch((error) => {
    console.error(error instanceof Error ? error.message : error);
    process.exitCode = 1;
  });
