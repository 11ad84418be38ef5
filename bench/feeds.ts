import { readFileSync } from 'node:fs';
import { rolldown } from 'rolldown';
import { type Desktop, openDesktop } from '../e2e/harness';
import { type EventClient, openEventServer } from '../sandbox/feeds/eventServer';
import { packXtsPacket, type XtsLayout } from '../sandbox/feeds/xtsPackets';
import { processXtsBinaryPacket } from '../src/marketdata/xts/packets';
import { pause } from '../src/model';
import type { Figure } from './testing/figure';
import { ratio } from './testing/ratio';

declare const tested: typeof import('../src/marketdata/testing/pricePage');

const INSTRUMENTS = 5_000;
const ids = Array.from({ length: INSTRUMENTS }, (_, place) => 40_001 + place);
const packetOf = (layout: XtsLayout, price: number) =>
  packXtsPacket(
    layout,
    ids.map((id) => ({ segment: 2, id, price })),
  );

export const feeds = async (): Promise<Figure[]> => {
  const desktop = await openDesktop();
  await desktop.mainPage.evaluate(await bundlePage());
  const memory = await measureMemory(desktop);
  const road = await measureRoad(desktop);
  await desktop.stop();
  const slowest = Math.max(...(['legacy', 'legacy64', 'v4'] as const).map(decoding));
  return [
    { name: 'XTS packets: decoding, over a bare loop', value: slowest, unit: 'x', atMost: 1.5 },
    { name: 'From packet to page, 95 times of 100', value: road.toPage, unit: 'ms', atMost: 117 },
    { name: 'Main process at 50,000 prices a second, of one core', value: road.mainProcess * 100, unit: '%' },
    {
      name: 'Page at 50,000 prices a second: longest pause',
      value: road.longestPause,
      unit: 'ms',
      atMost: 16,
    },
    { name: 'Page memory after ten million prices, over 100,000', value: memory, unit: 'x', atMost: 1 },
  ];
};

const bundlePage = async (): Promise<string> => {
  const page = await rolldown({
    input: new URL('../src/marketdata/testing/pricePage.ts', import.meta.url).pathname,
    platform: 'browser',
    logLevel: 'silent',
  });
  const { output } = await page.generate({ format: 'iife', name: 'tested' });
  return `${output[0].code};globalThis.tested = tested;`;
};

const SECONDS = 10;
const PACKETS_A_SECOND = 10;

/** Sends every instrument's price ten times a second through the whole program. */
const measureRoad = async ({ sandbox, mainPage, program }: Desktop) => {
  let client: EventClient | undefined;
  openEventServer(
    sandbox.server,
    '/bench/socket.io',
    () => true,
    (joined) => {
      client = joined;
      joined.emit('joined');
    },
  );
  const seen = await mainPage.evaluateHandle((followed) => tested.followPrices(followed), ids);
  await mainPage.evaluate(
    (marketUrl) => ipcBridge!.invoke('wsXtsMarket', JSON.stringify({ marketUrl, data: {}, broker: {} })),
    `${sandbox.url}/bench`,
  );
  while (!client) await pause(50);

  const processorTime = () => usedProcessorTime(program.process.pid!);
  const sent = new Map<number, number>();
  let before = 0;
  for (let packet = -PACKETS_A_SECOND; packet < SECONDS * PACKETS_A_SECOND; packet++) {
    if (packet === 0) before = processorTime();
    const price = 1000 + packet;
    const bytes = packetOf('legacy', price);
    sent.set(price, performance.timeOrigin + performance.now());
    client.emit('xts-binary-packet', bytes);
    await pause(1000 / PACKETS_A_SECOND);
  }
  const mainProcess = (processorTime() - before) / SECONDS;
  const { arrivals, pauses } = await seen.jsonValue();
  const delays = Object.entries(arrivals).map(([price, time]) => time - sent.get(Number(price))!);
  return { toPage: quantile(delays, 0.95), mainProcess, longestPause: quantile(pauses, 0.5) };
};

const quantile = (values: number[], share: number): number =>
  values.sort((a, b) => a - b)[Math.floor(values.length * share)]!;

/** In seconds, as Linux tells it. */
const usedProcessorTime = (processId: number): number => {
  const [, , , , , , , , , , , user, system] = readFileSync(`/proc/${processId}/stat`, 'utf8')
    .replace(/\(.*\)/, '')
    .split(/\s+/);
  return (Number(user) + Number(system)) / 100;
};

const measureMemory = async ({ mainPage }: Desktop): Promise<number> => {
  const session = await mainPage.createCDPSession();
  const after = async (count: number) => {
    await mainPage.evaluate((written, prices) => tested.writePrices(written, prices), ids, count);
    await session.send('HeapProfiler.collectGarbage');
    return (await session.send('Runtime.getHeapUsage')).usedSize;
  };
  const early = await after(100_000);
  return (await after(10_000_000)) / early;
};

/** Where a touchline record of message version 4 keeps what is read of it, counted from its frame. */
const places = { code: 1, length: 13, version: 15 + 2, id: 15 + 28 };

const decoding = (layout: XtsLayout): number => {
  const packet = packetOf(layout, 100);
  const price = 15 + 40 + (layout === 'legacy64' ? 52 : 44);
  let sum = 0;
  const decode = () =>
    processXtsBinaryPacket(
      packet,
      (id, value) => {
        sum += id + value;
      },
      layout === 'legacy64',
      layout === 'v4',
    );
  const bare = () => {
    const view = new DataView(packet.buffer, packet.byteOffset, packet.byteLength);
    for (let frame = 0; frame < packet.length; frame += 15 + view.getUint16(frame + places.length, true)) {
      if (view.getInt8(frame) !== 0 || view.getUint16(frame + places.code, true) !== 1501) continue;
      if (view.getUint16(frame + places.version, true) !== 4) continue;
      const value =
        layout === 'v4' ? view.getInt32(frame + price, true) / 100 : view.getFloat64(frame + price, true);
      sum += view.getInt32(frame + places.id, true) + value;
    }
  };
  const result = ratio(decode, bare);
  if (Number.isNaN(sum)) throw new Error('The prices were not read.');
  return result;
};
