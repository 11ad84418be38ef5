import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { sandboxSettings } from '../sandbox/settings';
import type { PriceBatch } from '../src/marketdata';
import { EngineWindow } from '../src/shell/platform/appWindow';
import { ChannelHandlers } from '../src/shell/platform/channelHandlers';
import { Engine, type OpenedPage } from '../src/shell/platform/engine';
import { startPageServer } from '../src/shell/platform/main';
import { type Figure, median } from './testing/figure';

const ROUNDS = 9;
const REQUESTS = 10_000;
const TICKS = 100_000;
const TICKS_A_PUSH = 500;

const programFolder = join(import.meta.dirname, '..');

export const desktop = async (): Promise<Figure[]> => {
  const pageServer = await startPageServer({
    programFolder,
    settings: sandboxSettings('http://127.0.0.1:1', ''),
  });
  const { origin, cookie } = pageServer;
  const blankPage = `${origin}/blank.html`;
  const address = `${origin}/mtmChartWindow.html`;
  const script = readFileSync(join(programFolder, 'dist/windowBridge.js'), 'utf8');

  const startEngine = () => {
    const profileFolder = mkdtempSync(join(tmpdir(), 'pavona-bench-'));
    const executable = process.env.PAVONA_BROWSER!;
    const engine = new Engine({ executable, profileFolder, blankPage, cookie, headless: true });
    const stop = async () => {
      await engine.stop();
      rmSync(profileFolder, { recursive: true, force: true });
    };
    return { engine, stop };
  };
  const open = async (engine: Engine, page: Promise<OpenedPage>) => {
    const window = new EngineWindow(engine, page, { address, script }, { page: 'mtmChartWindow' });
    await new Promise<void>((settle) => window.onLoaded(settle));
    return window;
  };

  const firstWindow = await compare(
    async () => {
      const { engine, stop } = startEngine();
      await open(engine, engine.firstPage);
      return stop;
    },
    async () => {
      const { engine, stop } = startEngine();
      await loadBlank(await engine.firstPage);
      return stop;
    },
  );

  const { engine, stop } = startEngine();
  const window = await open(engine, engine.firstPage);
  const page = window.page!;
  const furtherWindow = await compare(
    async () => (await open(engine, engine.openPage(page, address))).close,
    async () => {
      const blank = await engine.openPage(page, blankPage);
      await loadBlank(blank);
      return () => engine.browser.tell('Target.closeTarget', { targetId: blank.targetId });
    },
  );

  const requests = await measureRequests(window, page);
  const ticks = await measureTicks(window, page);
  await stop();
  pageServer.stop();
  return [
    { name: 'First window, over a blank one', value: firstWindow, unit: 'x', atMost: 1.5 },
    { name: 'Further window, over a blank one', value: furtherWindow, unit: 'x', atMost: 1.5 },
    { name: 'Requests of a page, over bare calls through the pipe', value: requests, unit: 'x', atMost: 1.3 },
    { name: 'Ticks pushed to a page, over one bare call', value: ticks, unit: 'x', atMost: 2 },
  ];
};

const loadBlank = async ({ session, isHeld }: OpenedPage) => {
  const loaded = new Promise<void>((settle) => session.on('Page.loadEventFired', () => settle()));
  session.tell('Page.enable');
  if (isHeld) session.tell('Runtime.runIfWaitingForDebugger');
  const { result } = await session.send('Runtime.evaluate', { expression: 'document.readyState' });
  if (isHeld || result.value !== 'complete') await loaded;
};

const measureRequests = (window: EngineWindow, { session }: OpenedPage): Promise<number> => {
  const channels = new ChannelHandlers();
  channels.handle('getServerTime', () => '2026-08-10T10:00:00.000Z');
  window.onMessage((message) => channels.hear(window, message));
  const expression = `Promise.all(Array.from({ length: ${REQUESTS} }, () => ipcBridge.invoke('getServerTime')))
    .then((answers) => answers.length)`;
  return compare(
    async () => void (await session.send('Runtime.evaluate', { expression, awaitPromise: true })),
    async () => {
      const call = () => session.send('Runtime.evaluate', { expression: '"2026-08-10T10:00:00.000Z"' });
      await Promise.all(Array.from({ length: REQUESTS }, call));
    },
  );
};

const measureTicks = async (window: EngineWindow, { session }: OpenedPage): Promise<number> => {
  const batches = Array.from({ length: TICKS / TICKS_A_PUSH }, (_, batch) =>
    Array.from({ length: TICKS_A_PUSH }, (_, place): PriceBatch[number] => [
      40_000 + place,
      100 + (batch * place) / 20,
    ]),
  );
  const bytes = JSON.stringify(batches);
  const listen = `new Promise((settle) => {
    let count = 0;
    ipcBridge.removeAll();
    ipcBridge.on('xts-binary-packet', (event, ticks) => {
      count += ticks.length;
      if (count === ${TICKS}) settle(count);
    });
  })`;
  return compare(
    async () => {
      const arrived = session.send('Runtime.evaluate', { expression: listen, awaitPromise: true });
      for (const batch of batches) {
        window.push('xts-binary-packet', batch);
        await nextTurn();
      }
      await arrived;
    },
    async () => void (await session.send('Runtime.evaluate', { expression: `(${bytes}).length` })),
  );
};

type Way = () => Promise<unknown>;

/** The median time of the one way over that of the other. What a way returns is called after its time is taken. */
const compare = async (ours: Way, bare: Way): Promise<number> => {
  const times = { ours: [] as number[], bare: [] as number[] };
  const measure = async (name: keyof typeof times, way: Way) => {
    const start = performance.now();
    const end = await way();
    times[name].push(performance.now() - start);
    if (typeof end === 'function') await end();
  };
  for (let round = 0; round < ROUNDS; round++) {
    // Whoever comes second finds a warmer machine, so they take turns.
    if (round % 2) await measure('ours', ours);
    await measure('bare', bare);
    if (round % 2 === 0) await measure('ours', ours);
  }
  return median(times.ours) / median(times.bare);
};
