import { rolldown } from 'rolldown';
import { openDesktop, until } from '../e2e/harness';
import { type Figure, median } from './testing/figure';

declare const streams: typeof import('../src/orderupdates/testing/burstPage');

const ACCOUNTS = 20;
const POSITIONS = 300;
/** An order that fills at once is reported as new and as filled; most brokers add its trade or its position. */
const MESSAGES_AN_ORDER = {
  xts: 3,
  Zerodha: 2,
  multitrade: 3,
  Upstox: 3,
  Kotak: 3,
  AngleOne: 2,
  Greek: 3,
  Kambala: 2,
};
const ORDERS = 667;
const ROUNDS = 9;

type Kind = keyof typeof MESSAGES_AN_ORDER;

export const orderUpdates = async (): Promise<Figure[]> => {
  const xtsDesk = await openDesk(['xts']);
  const allDesk = await openDesk(Object.keys(MESSAGES_AN_ORDER) as Kind[]);
  // Both take turns, so that nothing else on the machine decides.
  for (let round = 0; round < ROUNDS; round++) {
    await xtsDesk.burst();
    await allDesk.burst();
  }
  const [xts, all] = [await xtsDesk.close(), await allDesk.close()];
  const over = 'Order updates: all kinds over XTS alone';
  return [
    { name: 'Order updates: messages taken in', value: (1000 * xts.messages) / xts.time, unit: '/s' },
    { name: 'Order updates: longest pause in a burst', value: xts.pause, unit: 'ms', atMost: 16 },
    { name: `${over}, time of a burst`, value: all.time / xts.time, unit: 'x', atMost: 1.5 },
    { name: `${over}, longest pause`, value: all.pause / xts.pause, unit: 'x', atMost: 1.5 },
  ];
};

/** Bursts of orders from the exchange to the positions on the page, through the whole program; medians in ms. */
const openDesk = async (kinds: Kind[]) => {
  // A watched page reports every frame of its sockets to the watcher, and XTS's do not pass there.
  const { sandbox, mainPage, stop } = await openDesktop({ networkEnabled: false });
  const options = sandbox.market.contracts.slice(0, POSITIONS);
  const kindOf = (place: number) => kinds[(place % ACCOUNTS) % kinds.length]!;
  const clients = Array.from({ length: ACCOUNTS }, (_, place) => sandbox.exchange.open(kindOf(place)));
  const accounts = clients.map((client, place) => sandbox.brokerAccount(client, place + 1));
  for (const client of clients) for (const option of options) client.carry(option, 650, 100);

  await mainPage.evaluate(
    `${await bundle('src/orderupdates/testing/burstPage.tsx')};globalThis.streams = streams;`,
  );
  const workers = {
    'interactiveWorker.ts': await bundle('src/orderupdates/streams/interactiveWorker.ts'),
    'socketWorker.ts': await bundle('src/marketdata/line/socketWorker.ts'),
  };
  await mainPage.evaluate((all, code) => streams.openStreams(all, code), accounts, workers);

  const ids = accounts.map(({ id }) => id);
  const isTrue = async () => {
    const shown = await mainPage.evaluate((all) => streams.holdings(all), ids);
    return clients.every((client, place) =>
      options.every(({ symbol }) => shown[place]?.[symbol] === client.positions.get(symbol)?.netQuantity),
    );
  };
  await until(async () => clients.every(sandbox.orderStreams.isHeard) && isTrue());

  let messages = 0;
  const times: number[] = [];
  const pauses: number[] = [];
  const burst = async () => {
    await mainPage.evaluate(() => streams.nextBurst());
    messages = 0;
    for (let order = 0; order < ORDERS; order++) {
      messages += MESSAGES_AN_ORDER[kindOf(order)];
      const contract = options[order % POSITIONS]!;
      const quantity = contract.underlying.lotSize;
      const terms = { contract, quantity, side: 'BUY', limitPrice: 0, triggerPrice: 0, tag: 'PV' } as const;
      clients[order % ACCOUNTS]!.place(terms);
    }
    // Whoever asks for all positions meanwhile keeps the page busy.
    const { start, end, longestPause } = await until(async () => {
      const seen = await mainPage.evaluate(() => streams.burst());
      return seen.messages >= messages ? seen : undefined;
    });
    times.push(end - start);
    pauses.push(longestPause);
    await until(isTrue);
  };
  const close = async () => {
    await stop();
    return { messages, time: median(times), pause: median(pauses) };
  };
  return { burst, close };
};

const bundle = async (entry: string): Promise<string> => {
  const built = await rolldown({
    input: new URL(`../${entry}`, import.meta.url).pathname,
    platform: 'browser',
    moduleTypes: { '.css': 'empty' },
    logLevel: 'silent',
    transform: { define: { 'import.meta.url': 'location.href', 'process.env.NODE_ENV': '"production"' } },
  });
  const { output } = await built.generate({ format: 'iife', name: 'streams' });
  return output[0].code;
};
