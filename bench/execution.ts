import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { request } from 'undici';
import { openSandbox } from '../sandbox/testing/openSandbox';
import { createOrderPromises } from '../src/execution/placement/createOrderPromises';
import { decideOrders } from '../src/execution/placement/decide/decideOrders';
import { takeSnapshot } from '../src/execution/placement/decide/snapshot';
import type { OrderTicket } from '../src/execution/records';
import { fillCache, openTraders } from '../src/execution/testing/tradingPage';
import { connectGateway, type HttpRequest } from '../src/gateway';
import { nodeHttpClient } from '../src/gateway/main';
import { type Figure, median } from './testing/figure';

const ACCOUNTS = 20;
const SLICES = 5;
const ROUNDS = 100;
const WARM_UP = 30;
const DECISIONS = 5_000;

setFlagsFromString('--expose-gc');
const collectGarbage: (options: { type: 'minor' }) => void = runInNewContext('gc');

/**
 * One ticket for twenty accounts, five slices each. The page asks the broker itself: what the bridge to the main
 * process takes has a measure of its own.
 */
export const execution = async (): Promise<Figure[]> => {
  const sandbox = await openSandbox();
  const traders = openTraders(sandbox, ACCOUNTS, undefined, ['xts']);
  const queryClient = await fillCache(sandbox, traders);
  const sent: HttpRequest[] = [];
  const http = {
    ...nodeHttpClient,
    send: (bytes: HttpRequest) => {
      if (sent.length < ACCOUNTS * SLICES) sent.push(bytes);
      return nodeHttpClient.send(bytes);
    },
  };
  connectGateway({ http, log: () => {}, reportSubscriptionLimit: () => {} });

  const contract = sandbox.market.contracts.find(({ symbol }) => symbol.startsWith('NIFTY'))!;
  const ticket: OrderTicket = {
    queryClient,
    instrumentID: contract.ids.xts,
    orderQuantity: SLICES * 1755,
    orderSide: 'BUY',
    tradingSymbol: contract.symbol,
  };

  let arrived = () => {};
  for (const { client } of traders) {
    client.on('order', (_order, change) => {
      if (change === 'new') arrived();
    });
  }
  /** Milliseconds until the last order of a round is there; the next round waits for all answers. */
  const timeOf = async (place: () => Promise<unknown>[]): Promise<number> => {
    let missing = ACCOUNTS * SLICES;
    let end = 0;
    arrived = () => {
      if (--missing === 0) end = performance.now();
    };
    // A collection falls due once in two rounds: in some runs always with ours, in others never.
    collectGarbage({ type: 'minor' });
    const start = performance.now();
    await Promise.all(place());
    return end - start;
  };
  const ours = () => createOrderPromises(ticket);
  const bare = () =>
    sent.map(async ({ url, headers, body }) => {
      const reply = await request(url, { method: 'POST', headers, body });
      await reply.body.json();
    });

  await timeOf(ours);
  const ratios: number[] = [];
  for (let round = -WARM_UP; round < ROUNDS; round++) {
    // Whoever comes second finds a warmer machine, so they take turns.
    const isFirst = round % 2 === 0;
    const first = await timeOf(isFirst ? ours : bare);
    const second = await timeOf(isFirst ? bare : ours);
    if (round >= 0) ratios.push(isFirst ? first / second : second / first);
  }

  const start = performance.now();
  for (let decision = 0; decision < DECISIONS; decision++) decideOrders(ticket, takeSnapshot(queryClient));
  const decisionMicrosecondsPerAccount = ((performance.now() - start) * 1000) / DECISIONS / ACCOUNTS;

  await sandbox.stop();
  return [
    {
      name: 'One ticket for 20 accounts, over as many bare requests',
      value: median(ratios),
      unit: 'x',
      atMost: 1.2,
    },
    { name: 'From ticket to slices, for each account', value: decisionMicrosecondsPerAccount, unit: 'µs' },
  ];
};
