import { request } from 'undici';
import { startSandbox } from '../sandbox';
import { connectGateway, fetchXtsOrder, type HttpRequest } from '../src/gateway';
import { limitOrder } from '../src/gateway/brokers/testing/wire';
import { nodeHttpClient } from '../src/gateway/main';
import { applyDeploymentSettings } from '../src/model';
import { type Figure, median } from './testing/figure';

const ORDERS = 2_000;
const ACCOUNTS = 20;
const WARM_UP = 30;

/** Time of orders for twenty accounts at once, over that of bare requests with the same bytes. */
export const gateway = async (): Promise<Figure[]> => {
  const sandbox = await startSandbox();
  applyDeploymentSettings(sandbox.settings);
  let sent: HttpRequest | undefined;
  const http = {
    ...nodeHttpClient,
    send: (bytes: HttpRequest) => {
      sent = bytes;
      return nodeHttpClient.send(bytes);
    },
  };
  connectGateway({ http, log: () => {}, reportSubscriptionLimit: () => {} });

  const account = sandbox.brokerAccount(sandbox.exchange.open('xts'));
  const terms = { ...limitOrder, exchangeInstrumentID: sandbox.market.contracts[0]!.ids.xts };
  const order = () => fetchXtsOrder(terms, account, { executedAt: 1 });
  await order();
  const { url, headers, body } = sent!;
  const bare = async () => {
    const reply = await request(url, { method: 'POST', headers, body: body! });
    await reply.body.json();
  };

  const rounds = ORDERS / ACCOUNTS;
  const ratios: number[] = [];
  for (let round = -WARM_UP; round < rounds; round++) {
    // Whoever comes second finds a warmer machine, so they take turns.
    const isFirst = round % 2 === 0;
    const first = await timeOf(isFirst ? order : bare);
    const second = await timeOf(isFirst ? bare : order);
    if (round >= 0) ratios.push(isFirst ? first / second : second / first);
  }
  await sandbox.stop();
  return [
    {
      name: 'Gateway: orders for 20 accounts, over bare requests',
      value: median(ratios),
      unit: 'x',
      atMost: 1.15,
    },
  ];
};

const timeOf = async (send: () => Promise<unknown>): Promise<number> => {
  const start = performance.now();
  await Promise.all(Array.from({ length: ACCOUNTS }, send));
  return performance.now() - start;
};
