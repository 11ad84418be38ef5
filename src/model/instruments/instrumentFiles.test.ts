import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { DeploymentSettings } from '../deployment';
import type { GreekInstrument } from '../records';
import { greekFormat } from './instrumentList';

const option = (place: number): GreekInstrument => ({
  Symbol: 'NIFTY',
  ExpiryDate: '28AUG2035',
  Description: `NIFTY 28AUG2035 CE ${place}`,
  ExchangeToken: place,
});
const contracts = { NIFTY: [{ expiry: '2035-08-28T14:30:00', LotSize: 65, FreezeQty: 1801 }] };

let files: Record<string, string>;
const requests = vi.fn();
let instruments: typeof import('./instrumentFiles');

beforeEach(async () => {
  files = {
    'index_contract_expirations.json': JSON.stringify(contracts),
    'greek_filtered_data.json': JSON.stringify([option(1), option(2)]),
  };
  vi.stubGlobal('fetch', async (address: string, options: RequestInit) => {
    requests(address, options);
    const name = address.split('/').at(-1) as string;
    return new Response(files[name] ?? '[]', { status: files[name] === '' ? 404 : 200, statusText: 'Gone' });
  });
  vi.resetModules();
  const { applyDeploymentSettings } = await import('../deployment');
  applyDeploymentSettings({
    model: {
      instrumentFolder: 'https://files.test/lists',
      instrumentAccessKeyId: 'id',
      instrumentAccessSecret: 'secret',
    },
  } as DeploymentSettings);
  instruments = await import('./instrumentFiles');
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  requests.mockClear();
});

it('loads the nine files once for all callers and tells how far it is', async () => {
  const progress: number[] = [];
  const later: number[] = [];
  const first = instruments.getInstrumentData((percentage) => progress.push(percentage));
  const second = instruments.getInstrumentData((percentage) => later.push(percentage));
  const data = await first;
  expect(await second).toBe(data);
  expect(progress).toEqual([11, 22, 33, 44, 56, 67, 78, 89, 100]);
  expect(later).toEqual([]);

  expect(data.indexContractExpirations).toEqual(contracts);
  expect(data.greekInstruments.byId(2)).toEqual(option(2));
  expect(data.weeklyInstruments.rows).toEqual([]);

  await instruments.getInstrumentData((percentage) => later.push(percentage));
  expect(later).toEqual([100]);
  expect(requests).toHaveBeenCalledTimes(9);
  const [address, options] = requests.mock.calls[1] as [string, RequestInit];
  expect(address).toBe('https://files.test/lists/weekly_instruments.json');
  expect(options.headers).toEqual({ 'x-api-key': 'id', 'x-api-secret': 'secret' });
});

it.each([
  ['missing', ''],
  ['truncated', JSON.stringify([option(1), option(2)]).slice(0, -20)],
  ['no JSON', '<html>Sign in</html>'],
  ['no list', '{"error":"busy"}'],
])('goes on with the built-in contracts when a file is %s, and tries again later', async (_, content) => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const whole = files['greek_filtered_data.json'] as string;
  files['greek_filtered_data.json'] = content;
  const data = await instruments.getInstrumentData();
  expect(data.greekInstruments.rows).toEqual([]);
  expect(data.indexContractExpirations.SENSEX?.length).toBeGreaterThan(0);
  expect(log).toHaveBeenCalledWith('Failed to fetch instrument data:', expect.any(Error));
  expect(String(log.mock.calls[0]?.[1])).toContain('greek_filtered_data.json');

  files['greek_filtered_data.json'] = whole;
  expect((await instruments.getInstrumentData()).greekInstruments.rows).toHaveLength(2);
});

it('gives up on a silent server, and the next time sooner', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.useFakeTimers();
  const answer = globalThis.fetch;
  vi.stubGlobal(
    'fetch',
    (_: string, { signal }: RequestInit) =>
      new Promise((_, fail) => signal?.addEventListener('abort', () => fail(signal.reason))),
  );
  const first = instruments.getInstrumentData();
  await vi.advanceTimersByTimeAsync(20_000);
  expect((await first).greekInstruments.rows).toEqual([]);
  expect(String(vi.mocked(console.error).mock.calls[0]?.[1])).toContain('It did not come within 20 s');

  const second = instruments.getInstrumentData();
  await vi.advanceTimersByTimeAsync(3000);
  expect((await second).greekInstruments.rows).toEqual([]);
  await vi.advanceTimersByTimeAsync(17_000);
  vi.useRealTimers();

  vi.stubGlobal('fetch', answer);
  expect((await instruments.getInstrumentData()).greekInstruments.rows).toHaveLength(2);
});

it('reads a long list in parts, whatever its texts hold', async () => {
  const rows = Array.from({ length: 5000 }, (_, place) => ({
    ...option(place + 1),
    note: { text: place % 3 ? 'a "}, {" b' : 'ä'.repeat(place % 50) },
  }));
  const read = async (text: string) => (await instruments.readList(new Blob([text]), greekFormat)).rows;
  const expected = rows.map((_, place) => option(place + 1));
  expect(await read(JSON.stringify(rows))).toEqual(expected);
  expect(await read(JSON.stringify(rows, null, 2))).toEqual(expected);
  await expect(read(`${JSON.stringify(rows).slice(0, -1)} oops]`)).rejects.toThrow(SyntaxError);
});
