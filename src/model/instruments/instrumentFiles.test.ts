import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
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
    return new Response(files[name] ?? '[{}]', {
      status: files[name] === '' ? 404 : 200,
      statusText: 'Gone',
    });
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

  await instruments.getInstrumentData((percentage) => later.push(percentage));
  expect(later).toEqual([100]);
  expect(requests).toHaveBeenCalledTimes(9);
  const [address, options] = requests.mock.calls[1] as [string, RequestInit];
  expect(address).toBe('https://files.test/lists/weekly_instruments.json');
  expect(options.headers).toEqual({ 'x-api-key': 'id', 'x-api-secret': 'secret' });
  expect(options.redirect).toBe('error');
});

it.each([
  ['missing', ''],
  ['truncated', JSON.stringify([option(1), option(2)]).slice(0, -20)],
  ['no JSON', '<html>Sign in</html>'],
  ['no list', '{"error":"busy"}'],
  ['empty', '[]'],
])(
  'goes without a file that is %s, keeps the other brokers’ lists whole, and asks again',
  async (_, content) => {
    vi.useFakeTimers();
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    const whole = files['greek_filtered_data.json'] as string;
    files['kambala_filtered_data.json'] = whole;
    files['greek_filtered_data.json'] = content;
    const data = await instruments.getInstrumentData();
    expect(data.greekInstruments.rows).toEqual([]);
    expect(data.kambalaInstruments.rows).toHaveLength(2);
    expect(data.indexContractExpirations).toEqual(contracts);
    expect(log).toHaveBeenCalledWith('Failed to fetch instrument data:', expect.any(Error));
    expect(String(log.mock.calls[0]?.[1])).toContain('greek_filtered_data.json');

    const hear = vi.fn();
    (await import('./instrumentNews')).onNewInstruments(hear);
    files['greek_filtered_data.json'] = whole;
    await vi.advanceTimersByTimeAsync(5000);
    expect(hear).toHaveBeenCalledOnce();
    expect((await instruments.getInstrumentData()).greekInstruments.rows).toHaveLength(2);
    const asked = requests.mock.calls.length;
    await vi.advanceTimersByTimeAsync(600_000);
    expect(requests).toHaveBeenCalledTimes(asked);
  },
);

describe('the last good files', () => {
  const kept = new Map<string, Blob>();
  const address = 'https://files.test/lists/greek_filtered_data.json';
  const silent = (_: string, { signal }: RequestInit) =>
    new Promise((_answer, fail) => signal?.addEventListener('abort', () => fail(signal.reason)));

  beforeEach(async () => {
    kept.clear();
    vi.spyOn(console, 'error').mockImplementation(() => {});
    const { keepFilesWith } = await import('./keptFiles');
    keepFilesWith({ read: async (name) => kept.get(name), keep: async (name, file) => kept.set(name, file) });
  });

  it('are kept, and no bad one in their place', async () => {
    files['kambala_filtered_data.json'] = '<html>Sign in</html>';
    await instruments.getInstrumentData();
    await vi.waitFor(() => expect(kept.size).toBe(8));
    expect(await kept.get(address)?.text()).toBe(files['greek_filtered_data.json']);
  });

  it('serve when the new ones cannot be had, or are late', async () => {
    kept.set(address, new Blob([files['greek_filtered_data.json'] as string]));
    files['greek_filtered_data.json'] = '';
    expect((await instruments.getInstrumentData()).greekInstruments.rows).toHaveLength(2);

    vi.useFakeTimers();
    vi.stubGlobal('fetch', silent);
    const late = instruments.loadInstrumentFiles();
    for (const name of ['index_contract_expirations', 'weekly_instruments', 'multi_trade_response_data'])
      kept.set(`https://files.test/lists/${name}.json`, new Blob(['[{}]']));
    await vi.advanceTimersByTimeAsync(20_000);
    expect((await late).greekInstruments.rows).toHaveLength(2);
    expect(String(vi.mocked(console.error).mock.lastCall?.[1])).toContain('It did not come within 20 s');
  });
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
