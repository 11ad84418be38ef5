import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { startSandbox } from '../sandbox';
import { type Contract, listContracts } from '../sandbox/market/contracts';
import { applyDeploymentSettings } from '../src/model';
import { loadInstrumentFiles } from '../src/model/instrumentFiles';

/** In all eight lists together. */
const ROWS = 150_000;
const ROUNDS = 15;
const WARM_UP = 3;

export interface InstrumentLoad {
  /** Time to load all instrument files, over that of `JSON.parse` on the same replies. Aim: 2. */
  time: number;
  /** Memory that they then take, likewise. Aim: 1.5. */
  memory: number;
  /** The longest time in milliseconds for which nothing else could run. Aim: 50. */
  longestBlock: number;
}

export const instruments = async (): Promise<InstrumentLoad> => {
  const { files, folder } = await largeFiles();
  const ownFetch = globalThis.fetch;
  globalThis.fetch = async (address) => new Response(files.get(String(address).slice(folder.length)));

  const bare = () =>
    Promise.all([...files.keys()].map(async (name) => JSON.parse(await (await fetch(folder + name)).text())));
  const times: number[] = [];
  const memories: number[] = [];
  const delay = monitorEventLoopDelay({ resolution: 1 });
  for (let round = -WARM_UP; round < ROUNDS; round++) {
    const theirs = await measure(bare);
    if (round >= 0) delay.enable();
    const ours = await measure(loadInstrumentFiles);
    delay.disable();
    if (round < 0) continue;
    times.push(ours.time / theirs.time);
    memories.push(ours.memory / theirs.memory);
  }
  globalThis.fetch = ownFetch;
  return { time: median(times), memory: median(memories), longestBlock: delay.max / 1e6 };
};

const median = (values: number[]): number => values.sort((a, b) => a - b)[Math.floor(values.length / 2)]!;

setFlagsFromString('--expose_gc');
const collectGarbage: () => void = runInNewContext('gc');

const usedMemory = (): number => {
  collectGarbage();
  return process.memoryUsage().heapUsed;
};

const measure = async (load: () => Promise<unknown>): Promise<{ time: number; memory: number }> => {
  const before = usedMemory();
  const start = performance.now();
  const loaded = await load();
  const time = performance.now() - start;
  const memory = usedMemory() - before;
  // Named once more, so that it is still there when the memory is read.
  return loaded ? { time, memory } : { time: 0, memory: 0 };
};

/** The sandbox's instrument files, with the contracts of many more weeks. */
const largeFiles = async (): Promise<{ files: Map<string, ArrayBuffer>; folder: string }> => {
  const sandbox = await startSandbox();
  applyDeploymentSettings(sandbox.settings);
  const contracts = sandbox.market.contracts as Contract[];
  for (let copy = 1; contracts.length < ROWS / 8; copy++) {
    const weeksLater = sandbox.clock.now() + copy * 70 * 24 * 3_600_000;
    for (const contract of listContracts(weeksLater)) {
      const ids = Object.entries(contract.ids).map(([broker, id]) => [
        broker,
        typeof id === 'number' ? id + copy * 100_000_000 : `${id}${copy}`,
      ]);
      contracts.push({ ...contract, ids: Object.fromEntries(ids) });
    }
  }
  const { instrumentFolder, instrumentAccessKeyId, instrumentAccessSecret } = sandbox.settings.model;
  const headers = { 'x-api-key': instrumentAccessKeyId, 'x-api-secret': instrumentAccessSecret };
  const names = [
    'index_contract_expirations',
    'weekly_instruments',
    'multi_trade_response_data',
    'filtered_output',
    'kotak_combined_filtered_data',
    'angleOne_filtered_data',
    'zerodha_filtered_data',
    'greek_filtered_data',
    'kambala_filtered_data',
  ].map((name) => `/${name}.json`);
  const files = new Map<string, ArrayBuffer>();
  for (const name of names) {
    files.set(name, await (await fetch(instrumentFolder + name, { headers })).arrayBuffer());
  }
  await sandbox.stop();
  return { files, folder: instrumentFolder };
};
