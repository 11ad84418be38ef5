import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, afterEach, beforeEach, vi } from 'vitest';

/** Tests wait this long, because a busy machine is slow. It costs nothing: a wait ends as soon as it has its result. */
const PATIENCE_MS = 50_000;

/** The page, in tests that run in one. */
declare const jsdom: { window: Window };

type WaitOptions = Parameters<typeof vi.waitFor>[1];

const patient = (options: WaitOptions): WaitOptions =>
  typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options };

const { waitFor, waitUntil } = vi;
vi.waitFor = (callback, options) => waitFor(callback, patient(options));
vi.waitUntil = (callback, options) => waitUntil(callback, patient(options));

// Each test file and the programs that it starts get their own home: the trader's holds his logins and the day's MTM.
const home = mkdtempSync(join(tmpdir(), 'pavona-home-'));
for (const name of ['APPDATA', 'PAVONA_USER_DATA', 'XDG_CACHE_HOME', 'XDG_CONFIG_HOME', 'XDG_DATA_HOME'])
  delete process.env[name];
Object.assign(process.env, { HOME: home, USERPROFILE: home });
afterAll(() => rmSync(home, { recursive: true, force: true, maxRetries: 10 }));

if (typeof document !== 'undefined') {
  // Newer versions of Node have a storage of their own, which would hide the page's.
  for (const name of ['localStorage', 'sessionStorage'] as const)
    Object.defineProperty(globalThis, name, {
      configurable: true,
      writable: true,
      value: jsdom.window[name],
    });

  // Each test has its own accounts, so what the last test has left under way must not reach them.
  beforeEach(async () => {
    // The last test's page may still be writing to the storage.
    await wait(60);
    for (const name of Object.keys(localStorage))
      if (name.startsWith('underWay')) localStorage.removeItem(name);
  });
  const { cleanup, configure } = await import('@testing-library/react');
  configure({ asyncUtilTimeout: PATIENCE_MS });
  // jsdom lays nothing out, and so has nothing to scroll.
  Element.prototype.scrollBy = () => {};
  Element.prototype.scrollIntoView = () => {};
  // Nor can jsdom show a dialog above the page.
  HTMLDialogElement.prototype.showModal = function () {
    this.open = true;
  };
  HTMLDialogElement.prototype.close = function () {
    this.open = false;
  };

  // In a browser a page ends with its window. Here its listeners would keep it in memory, with all that it has read.
  const listeners: Parameters<typeof removeEventListener>[] = [];
  globalThis.addEventListener = new Proxy(addEventListener, {
    apply: (listen, _, values: Parameters<typeof removeEventListener>) => {
      listeners.push(values);
      return Reflect.apply(listen, globalThis, values);
    },
  });
  // Listeners that a file adds for all its tests stay.
  beforeEach(() => void listeners.splice(0));
  afterEach(() => {
    cleanup();
    vi.clearAllTimers();
    for (const values of listeners.splice(0)) removeEventListener(...values);
  });

  // In a browser a page's timers end with its window. Here an order's retry would run on without one.
  const timers: ReturnType<typeof setTimeout>[] = [];
  globalThis.setTimeout = new Proxy(setTimeout, {
    apply: (start, _, values) => {
      const timer = Reflect.apply(start, globalThis, values);
      timers.push(timer);
      return timer;
    },
  });
  const endTimers = () => timers.splice(0).forEach(clearTimeout);

  // A page that is still there would go on drawing after its window has gone.
  afterAll(async () => {
    vi.useRealTimers();
    cleanup();
    // Code that a screen has asked for cannot be loaded without the window.
    await vi.dynamicImportSettled();
    endTimers();
    // Requests that were under way now fail, and may set new timers. That takes several turns, not only time.
    for (let turn = 0; turn < 10; turn++) {
      await wait(10);
      endTimers();
    }
  });
}
