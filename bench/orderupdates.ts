import { rolldown } from 'rolldown';
import { openDesktop, until } from '../e2e/harness';

declare const streams: typeof import('../src/orderupdates/testing/burstPage');

const ACCOUNTS = 20;
const POSITIONS = 300;
/** An order that fills at once is reported as new and as filled, and its trade by itself. */
const MESSAGES_AN_ORDER = 3;
const MESSAGES = 2_000;

export interface OrderUpdateFigures {
  /** Order and trade messages that the page takes in, each with all that follows from it. */
  messagesPerSecond: number;
  /** The longest time in milliseconds for which the page could do nothing else. Aim: 16. */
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

  const seen = await mainPage.evaluateHandle(() => streams.watchBurst());
  for (let order = 0; order * MESSAGES_AN_ORDER < MESSAGES; order++) {
    const contract = options[order % POSITIONS]!;
    const quantity = contract.underlying.lotSize;
    clients[order % ACCOUNTS]!.place({
      contract,
      side: 'BUY',
      quantity,
      limitPrice: 0,
      triggerPrice: 0,
      tag: 'PV',
    });
  }
  // Whoever asks for all positions meanwhile keeps the page busy.
  await until(async () => (await seen.evaluate(({ messages }) => messages)) >= MESSAGES);
  await until(isTrue);
  const { messages, start, end, longestPause } = await seen.jsonValue();
  await stop();
  return { messagesPerSecond: (1000 * messages) / (end - start), longestPause };
};

const bundle = async (entry: string): Promise<string> => {
  const built = await rolldown({
    input: new URL(`../${entry}`, import.meta.url).pathname,
    platform: 'browser',
    logLevel: 'silent',
    transform: { define: { 'import.meta.url': 'location.href', 'process.env.NODE_ENV': '"production"' } },
  });
  const { output } = await built.generate({ format: 'iife', name: 'streams' });
  return output[0].code;
};
