import { startSandbox } from '../sandbox';
import { type Contract, listContracts } from '../sandbox/market/contracts';
import type { ModelSettings } from '../src/model/settings';
import { openBrowserPage, type Tested } from '../src/model/testing/browserPage';
import { type Figure, median } from './testing/figure';

declare const tested: Tested;

/** The rows in all eight lists together. */
const ROWS = 150_000;
const ROUNDS = 9;
const WARM_UP = 2;

export const instruments = async (): Promise<Figure[]> => {
  const sandbox = await startSandbox();
  addContracts(sandbox.market.contracts as Contract[], sandbox.clock.now());
  const { page, close } = await openBrowserPage(sandbox.settings);
  const session = await page.createCDPSession();

  const usedMemory = async (): Promise<number> => {
    await session.send('HeapProfiler.collectGarbage');
    return (await session.send('Runtime.getHeapUsage')).usedSize;
  };
  const measure = async (way: 'ours' | 'bare') => {
    await page.evaluate(forget);
    const before = await usedMemory();
    const times = await page.evaluate(load, way, sandbox.settings.model);
    return { ...times, memory: (await usedMemory()) - before };
  };

  const rounds: Record<'time' | 'memory' | 'longestBlock', number>[] = [];
  const typical = (name: keyof (typeof rounds)[number]) => median(rounds.map((round) => round[name]));
  for (let round = -WARM_UP; round < ROUNDS; round++) {
    const ours = await measure('ours');
    const bare = await measure('bare');
    if (round < 0) continue;
    rounds.push({
      time: ours.time / bare.time,
      memory: ours.memory / bare.memory,
      longestBlock: ours.longestBlock,
    });
  }
  await close();
  await sandbox.stop();
  return [
    { name: 'Instrument files: load, over a bare parse', value: typical('time'), unit: 'x', atMost: 2 },
    { name: 'Instrument files: memory, over a bare parse', value: typical('memory'), unit: 'x', atMost: 1.5 },
    {
      name: 'Instrument files: longest pause (0 when below 50 ms)',
      value: typical('longestBlock'),
      unit: 'ms',
    },
  ];
};

/** The contracts of many more weeks, each with ids of its own. */
const addContracts = (contracts: Contract[], from: number): void => {
  for (let copy = 1; contracts.length < ROWS / 8; copy++) {
    for (const contract of listContracts(from + copy * 70 * 24 * 3_600_000)) {
      const ids = Object.entries(contract.ids).map(([broker, id]) => [
        broker,
        typeof id === 'number' ? id + copy * 100_000_000 : `${id}${copy}`,
      ]);
      contracts.push({ ...contract, ids: Object.fromEntries(ids) });
    }
  }
};

/** What a load has brought stays in the page until the next one, so that its memory can be read. */
type Keeper = typeof globalThis & { loaded?: unknown };

const forget = () => {
  (globalThis as Keeper).loaded = undefined;
};

/** Runs in the page. The bare way reads what the program has asked for before. */
const load = async (
  way: 'ours' | 'bare',
  { instrumentFolder, instrumentAccessKeyId, instrumentAccessSecret }: ModelSettings,
) => {
  const headers = { 'x-api-key': instrumentAccessKeyId, 'x-api-secret': instrumentAccessSecret };
  const asked = performance.getEntriesByType('resource').map(({ name }) => name);
  const known = new Set(asked.filter((address) => address.startsWith(instrumentFolder)));
  const readBare = async (address: string) => JSON.parse(await (await fetch(address, { headers })).text());

  const readOurs = async () => {
    const data = await tested.loadInstrumentFiles();
    await tested.indexLists(data);
    return data;
  };

  const blocks: number[] = [];
  const observer = new PerformanceObserver((list) => {
    blocks.push(...list.getEntries().map(({ duration }) => duration));
  });
  observer.observe({ type: 'longtask' });
  const start = performance.now();
  (globalThis as Keeper).loaded =
    way === 'ours' ? await readOurs() : await Promise.all([...known].map(readBare));
  const time = performance.now() - start;
  await new Promise((resolve) => setTimeout(resolve, 50));
  observer.disconnect();
  return { time, longestBlock: Math.max(0, ...blocks) };
};
