import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import puppeteer, { type Browser, type Page, type Target } from 'puppeteer-core';
import { vi } from 'vitest';
import { type Sandbox, type SandboxOptions, startSandbox } from '../sandbox';
import { type Handler, serviceOf } from '../sandbox/http/service';
// @ts-expect-error: the build runs before anything that could check its types.
import { buildWhenStale } from '../scripts/build.mjs';
import { type Program, startProgram } from '../scripts/program';
import { pause } from '../src/model';
import type { PageName } from '../src/shell/platform';
import { startPageServer } from '../src/shell/platform/main';

// A test of the real program does much at once. A measurement runs without the test runner.
if (process.env.VITEST) vi.setConfig({ testTimeout: 600_000 });
// The sandbox in this process opens by the same time of day as the program. The test runner's threads have this time
// zone from the start.
process.env.TZ = 'Asia/Kolkata';

const programFolder = join(import.meta.dirname, '..');
/** Milliseconds that anything may take on a busy machine. */
const PATIENCE = 60_000;
export const isBuilt: Promise<void> = buildWhenStale();

/** The real program on a sandbox, with every window in the test's hands. */
export interface Desktop {
  sandbox: Sandbox;
  program: Program;
  /** The engine behind the windows, also those of brokers. */
  browser: Browser;
  /** The program's own folder, as "~/.config/Pavona" is to a user. Its log files go to the folder above. */
  userData: string;
  mainPage: Page;
  /** A window that is open or opening, as soon as its document is there. */
  window(page: PageName): Promise<Page>;
  /** What the program has given to the system to open. */
  openedAddresses(): string[];
  stop(): Promise<void>;
}

interface DesktopOptions {
  sandbox?: SandboxOptions;
  link?: string;
  /** The home folder of an earlier program, to start again there. */
  home?: string;
  /** False where the test does not watch the pages' requests and sockets. */
  networkEnabled?: boolean;
}

export const openDesktop = async (options: DesktopOptions = {}): Promise<Desktop> => {
  await isBuilt;
  const sandbox = await startSandbox(options.sandbox);
  const home = options.home ?? mkdtempSync(join(tmpdir(), 'pavona-home-'));
  const userData = join(home, 'user-data');
  const opened = join(home, 'opened');
  const programs = standInPrograms(home, opened);
  const program = startProgram(
    {
      settings: sandbox.settings,
      clock: sandbox.clock.reading(),
      programFolder,
      browser: process.env.PAVONA_BROWSER!,
      headless: true,
      debuggingPort: 0,
      link: options.link,
    },
    {
      ...process.env,
      HOME: home,
      USERPROFILE: home,
      XDG_DATA_HOME: home,
      PAVONA_USER_DATA: userData,
      PATH: programs + delimiter + process.env.PATH,
    },
  );
  sandbox.clock.on('change', program.followClock);

  const browser = await connect(join(userData, `instance-${program.process.pid}`), options.networkEnabled);
  const window = (name: PageName) => findPage(browser, name);
  return {
    sandbox,
    program,
    browser,
    userData,
    mainPage: await window('index'),
    window,
    openedAddresses: () => (existsSync(opened) ? readFileSync(opened, 'utf8').trim().split('\n') : []),
    stop: async () => {
      const ended = once(program.process, 'exit');
      if (program.process.exitCode === null && program.process.kill()) await ended;
      await browser.disconnect();
      await sandbox.stop();
      if (!options.home) await removeFolder(home);
    },
  };
};

/** The desktop's own programs, so that a test neither opens a browser nor changes the machine's settings. */
const standInPrograms = (home: string, opened: string): string => {
  const folder = join(home, 'bin');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\necho "$1" >> '${opened}'\n`, { mode: 0o755 });
  writeFileSync(join(folder, 'xdg-mime'), '#!/bin/sh\n', { mode: 0o755 });
  return folder;
};

/** The engine writes the port that it has opened for the test into its profile. */
export const connect = async (profileFolder: string, networkEnabled = true): Promise<Browser> => {
  const port = await until(
    () => readFileSync(join(profileFolder, 'DevToolsActivePort'), 'utf8').split('\n')[0],
  );
  return puppeteer.connect({ browserURL: `http://127.0.0.1:${port}`, defaultViewport: null, networkEnabled });
};

/** The program's pages in a plain browser, without the program. */
export const openPlainBrowser = async (sandbox: Sandbox) => {
  await isBuilt;
  const { settings, clock } = sandbox;
  const pageServer = await startPageServer({
    programFolder,
    settings,
    clock: clock.reading(),
    host: 'localhost',
  });
  clock.on('change', pageServer.followClock);
  // The brokers know the pages under the sandbox's own address.
  const returns = ['upstox', 'zerodha', 'kambala'].map((broker): [string, Handler] => [
    `GET /${broker}-redirect`,
    ({ query }) => ({
      status: 303,
      text: '',
      headers: { Location: `${pageServer.origin}/${broker}-redirect?${query}` },
    }),
  ]);
  sandbox.server.serve(serviceOf('web', Object.fromEntries(returns), (text) => ({ status: 400, text })));
  const browser = await puppeteer.launch({
    executablePath: process.env.PAVONA_BROWSER,
    pipe: true,
    timeout: PATIENCE,
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
    defaultViewport: { width: 1920, height: 1080 },
  });
  const page = await browser.newPage();
  page.setDefaultTimeout(PATIENCE);
  await page.goto(pageServer.address);
  return {
    page,
    stop: async () => {
      await browser.close();
      pageServer.stop();
    },
  };
};

export const findPage = async (browser: Browser, name: PageName): Promise<Page> => {
  const path = name === 'index' ? '/' : `/${name}.html`;
  const isWanted = (candidate: Target) => {
    const address = candidate.url();
    return candidate.type() === 'page' && URL.canParse(address) && new URL(address).pathname === path;
  };
  const target = await browser.waitForTarget(isWanted, { timeout: PATIENCE });
  const page = (await target.page())!;
  page.setDefaultTimeout(PATIENCE);
  // The address is there before the page is.
  await page.waitForFunction(
    (name) => location.pathname === name && document.readyState !== 'loading',
    {},
    path,
  );
  return page;
};

/** Tries until the folder is gone: the last processes of an ended browser may still write there. */
export const removeFolder = (folder: string) =>
  until(() => {
    rmSync(folder, { recursive: true, force: true });
    return true;
  });

/** Asks again until there is an answer; a failure does not count as one. */
export const until = async <Answer>(ask: () => Answer | Promise<Answer>, patience = PATIENCE) => {
  const end = performance.now() + patience;
  for (;;) {
    try {
      const answer = await ask();
      if (answer) return answer;
    } catch (error) {
      if (performance.now() > end) throw error;
    }
    if (performance.now() > end) throw new Error('It did not happen in time.');
    await pause(20);
  }
};
