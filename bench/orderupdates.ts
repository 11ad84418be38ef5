import { rolldown } from 'rolldown';
import { openDesktop, until } from '../e2e/harness';

declare const streams: typeof import('../src/orderupdates/testing/burstPage');

const ACCOUNTS = 20;
const POSITIONS = 300;
/** An order that fills at once is reported as new and as filled, and its trade by itself. */
const MESSAGES_AN_ORDER = 3;
const MESSAGES = 2_000;
const ROUNDS = 9;

export interface OrderUpdateFigures {
  /** Order and trade messages that the page takes in, each with all that follows from it. */
  messagesPerSecond: number;
  /** The longest time in milliseconds, in the median burst, for which the page could do nothing else. Aim: 16. */
  longestPause: number;
}

/** A burst of messages from the exchange to the positions on the page, through the whole program. */
export const orderUpdates = async (): Promise<OrderUpdateFigures> => {
  const { sandbox, mainPage, stop } = await openDesktop();
  const options = sandbox.market.contracts.slice(0, POSITIONS);
  const clients = Array.from({ length: ACCOUNTS }, () => sandbox.exchange.open('xts'));
  const accounts = clients.map((client, place) => sandbox.brokerAccount(client, place + 1));
  for (const client of clients) for (const option of options) client.carry(option, 650, 100);

  await mainPage.evaluate(
    `${await bundle('src/orderupdates/testing/burstPage.tsx')};globalThis.streams = streams;`,
  );
  const worker = await bundle('src/orderupdates/streams/interactiveWorker.ts');
  await mainPage.evaluate((all, code) => streams.openStreams(all, code), accounts, worker);

  const ids = accounts.map(({ id }) => id);
  const isTrue = async () => {
    const shown = await mainPage.evaluate((all) => streams.holdings(all), ids);
    return clients.every((client, place) =>
      options.every(({ symbol }) => shown[place]?.[symbol] === client.positions.get(symbol)?.netQuantity),
    );
  };
  await until(async () => clients.every((client) => sandbox.orderStreams.xts.isHeard(client)) && isTrue());

  const speeds: number[] = [];
  const pauses: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    await mainPage.evaluate(() => streams.nextBurst());
    for (let order = 0; order * MESSAGES_AN_ORDER < MESSAGES; order++) {
      const contract = options[order % POSITIONS]!;
      const quantity = contract.underlying.lotSize;
      const terms = { contract, quantity, side: 'BUY', limitPrice: 0, triggerPrice: 0, tag: 'PV' } as const;
      clients[order % ACCOUNTS]!.place(terms);
    }
    // Whoever asks for all positions meanwhile keeps the page busy.
    const { messages, start, end, longestPause } = await until(async () => {
      const burst = await mainPage.evaluate(() => streams.burst());
      return burst.messages >= MESSAGES ? burst : undefined;
    });
    speeds.push((1000 * messages) / (end - start));
    pauses.push(longestPause);
    await until(isTrue);
  }
  await stop();
  return { messagesPerSecond: median(speeds), longestPause: median(pauses) };
};

const median = (values: number[]): number => values.sort((a, b) => a - b)[Math.floor(values.length / 2)]!;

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
