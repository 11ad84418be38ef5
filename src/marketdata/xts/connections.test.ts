import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import puppeteer from 'puppeteer-core';
import { build, type Rolldown } from 'vite';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type Sandbox, startSandbox } from '../../../sandbox';
import type { BrowserFeed } from '../testing/browserFeed';

declare const browserFeed: BrowserFeed;

let sandbox: Sandbox;
const ends: (() => unknown)[] = [];

/** The page and its worker, as a browser gets them from a server. */
const servePage = async (): Promise<string> => {
  const { output } = (await build({
    configFile: false,
    logLevel: 'error',
    worker: { format: 'es' },
    build: {
      write: false,
      rolldownOptions: { input: new URL('../testing/browserFeed.ts', import.meta.url).pathname },
    },
  })) as Rolldown.RolldownOutput;
  const files = new Map(
    output.map((file) => [`/${file.fileName}`, file.type === 'chunk' ? file.code : String(file.source)]),
  );
  const page = `<!doctype html><script type="module" src="/${output[0].fileName}"></script>`;
  const server = createServer(({ url = '' }, reply) => {
    const script = files.get(url);
    reply.setHeader('content-type', script ? 'text/javascript' : 'text/html').end(script ?? page);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  ends.push(() => server.close());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
};

beforeAll(async () => {
  sandbox = await startSandbox();
});
afterAll(async () => {
  for (const end of ends.toReversed()) await end();
  await sandbox.stop();
});

test('a plain browser reads JSON and packets in its worker, and comes back when the server ends the session', async () => {
  const browser = await puppeteer.launch({
    executablePath: process.env.PAVONA_BROWSER,
    pipe: true,
    args: ['--no-sandbox'],
    timeout: 0,
  });
  ends.push(() => browser.close());
  const page = await browser.newPage();
  await page.goto(await servePage(), { timeout: 0 });

  const { credentials } = sandbox.exchange.open('xts');
  const marketUrl = `${sandbox.url}/xtsmarket`;
  const post = async (path: string, body: object, authorization = '') => {
    const headers = { 'Content-Type': 'application/json', authorization };
    const reply = await fetch(marketUrl + path, { method: 'POST', headers, body: JSON.stringify(body) });
    return (await reply.json()).result;
  };
  const { token, userID } = await post('/auth/login', {
    appKey: credentials.MarketApiKey,
    secretKey: credentials.MarketSecretKey,
    source: 'WebAPI',
  });
  await page.evaluate((request) => browserFeed.follow(request), {
    marketUrl,
    data: { token, userID, publishFormat: 'JSON', broadcastMode: 'Full' },
    broker: { isBinaryV4: 1 },
  } as const);
  await vi.waitFor(async () => expect(await page.evaluate(() => browserFeed.seen.joined)).toBe(1));
  const instruments = [{ exchangeSegment: 1, exchangeInstrumentID: 26000 }];
  await post('/instruments/subscription', { instruments, xtsMessageCode: 1501 }, token);

  for (const [layout, price] of [
    ['json', 24_601],
    ['v4', 24_602],
  ] as const) {
    sandbox.feeds.xts.layout = layout;
    await vi.waitFor(async () => {
      sandbox.market.step({ NIFTY: price });
      expect(await page.evaluate(() => browserFeed.seen.prices['26000'])).toBe(price);
    });
  }

  sandbox.feeds.xts.disconnectAll();
  await vi.waitFor(async () => expect(await page.evaluate(() => browserFeed.seen.joined)).toBe(2));
});
