import { afterEach, expect, it } from 'vitest';
import { catchErrors, fetchXtsOrder } from '../src/gateway';
import { type BrokerAccount, now, pause } from '../src/model';
import type { Fault, Sandbox } from './index';
import { openSandbox } from './testing/openSandbox';
import { orderRequest } from './testing/orderRequest';

let sandbox: Sandbox;
afterEach(() => sandbox.stop());

/** Sends one order to the first XTS client. */
const send = (account: BrokerAccount) =>
  fetchXtsOrder(orderRequest(sandbox.market.contracts[199]!, 'xts'), account);

it('gives the same market and the same mishaps under the same seed', async () => {
  const run = async (seed: number) => {
    sandbox = await openSandbox({ seed });
    sandbox.clock.stand();
    // Prices follow the clock, which has run since the start.
    sandbox.clock.jump('2026-08-10T10:00:00');
    const seen: unknown[] = [];
    sandbox.faults.set('xts', { kind: 'refuse', chance: 0.5 });
    for (let step = 0; step < 20; step++) {
      sandbox.market.step();
      seen.push(
        sandbox.market.price(sandbox.market.contracts[199]!),
        sandbox.faults.draw('xts', 'POST /')?.kind,
      );
    }
    await sandbox.stop();
    return seen;
  };
  const first = await run(7);
  expect(await run(7)).toEqual(first);
  expect(await run(8)).not.toEqual(first);
});

it('sets the one clock that the program and its reference go by', async () => {
  sandbox = await openSandbox();
  const { clock, settings } = sandbox;
  clock.stand();
  clock.jump('2026-08-11T09:14:00');
  const reference = async () => {
    const reply = await fetch(settings.shell.referenceClockUrl, { method: 'HEAD' });
    return Date.parse(reply.headers.get('date') ?? '');
  };
  expect([now(), await reference()]).toEqual([new Date('2026-08-11T09:14:00').getTime(), now()]);
  clock.referenceAhead = 301_000;
  expect((await reference()) - now()).toBe(301_000);
  clock.run(1_000);
  await pause(50);
  expect(now()).toBeGreaterThan(new Date('2026-08-11T09:14:40').getTime());
  await sandbox.stop();
  expect(Math.abs(now() - Date.now())).toBeLessThan(1_000);
});

it.each<[kind: Fault['kind'], arrived: number, statusCode: number | undefined]>([
  ['refuse', 0, 400],
  ['dropRequest', 0, undefined],
  ['dropReply', 1, undefined],
])('%s: the order has reached the broker %i times', async (kind, arrived, statusCode) => {
  sandbox = await openSandbox();
  const client = sandbox.exchange.account('XTS1');
  const account = sandbox.brokerAccount(client);
  sandbox.faults.set('xts', {
    kind,
    on: 'POST /xts/interactive/orders',
    times: 1,
    message: 'have reached max limit',
  });
  const failure = await send(account).catch(catchErrors);
  expect(failure).toMatchObject({ isError: true });
  expect((failure as { statusCode?: number }).statusCode).toBe(statusCode);
  expect(client.orders).toHaveLength(arrived);
  await send(account);
  expect(client.orders).toHaveLength(arrived + 1);
});

it('answers late, in nonsense, and again after a restart', async () => {
  sandbox = await openSandbox();
  const client = sandbox.exchange.account('XTS1');
  const account = sandbox.brokerAccount(client);
  sandbox.faults.set('xts', { kind: 'late', delay: 60, times: 1 });
  const start = performance.now();
  await send(account);
  expect(performance.now() - start).toBeGreaterThan(55);

  sandbox.faults.set('xts', { kind: 'garbage', times: 1 });
  expect((await send(account)).data).toEqual(expect.any(String));

  const restart = sandbox.server.restart(2000);
  await expect(send(account)).rejects.toBeTruthy();
  await restart;
  await send(account);
  expect(client.orders).toHaveLength(3);
});

it('lists the contracts of the day that the clock shows, each under its old ids', async () => {
  sandbox = await openSandbox();
  const { clock, market, settings } = sandbox;
  const { instrumentFolder, instrumentAccessKeyId, instrumentAccessSecret } = settings.model;
  const headers = { 'x-api-key': instrumentAccessKeyId, 'x-api-secret': instrumentAccessSecret };
  const listed = async () => {
    const reply = await fetch(`${instrumentFolder}/weekly_instruments.json`, { headers });
    return ((await reply.json()) as { displayName: string }[]).map(({ displayName }) => displayName);
  };
  expect(await listed()).toContain('NIFTY 11AUG2026 CE 24500');
  const kept = market.contract('NIFTY 08SEP2026 CE 24500');

  clock.jump('2026-09-07T10:00:00');
  const symbols = await listed();
  expect(symbols).not.toContain('NIFTY 11AUG2026 CE 24500');
  expect(symbols).toContain('NIFTY 06OCT2026 CE 24500');
  expect(market.contract('NIFTY 08SEP2026 CE 24500')).toBe(kept);

  await sandbox.stop();
  sandbox = await openSandbox({ time: '2026-09-07T10:00:00' });
  expect(sandbox.market.contract('NIFTY 08SEP2026 CE 24500')?.ids).toEqual(kept?.ids);
});

it.each([
  ['clock', { time: 'soon' }],
  ['market', { NIFTI: 24_600 }],
  ['faults', { service: 'xts', kind: 'refused' }],
])('refuses a switch at /%s that would do nothing', async (name, body) => {
  sandbox = await openSandbox();
  const headers = { 'content-type': 'application/json' };
  const reply = await fetch(`${sandbox.url}/sandbox/${name}`, {
    method: 'POST',
    headers,
    body: JSON.stringify(body),
  });
  expect(reply.status).toBe(400);
  expect(now()).toBeGreaterThan(0);
});
