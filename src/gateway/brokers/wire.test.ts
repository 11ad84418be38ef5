import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { BrokerAccount } from '../../model';
import { followClock } from '../../model/clock';
import { applyDeploymentSettings, type DeploymentSettings } from '../../model/deployment';
import { catchErrors } from '../brokerReplies';
import { brokerRequests } from '../brokerRequests';
import { HttpFailure } from '../httpFailure';
import type { HttpRequest } from '../records';
import { connectGateway } from '../surroundings';
import { angelOne } from './testing/angelOne';
import { greek } from './testing/greek';
import { kambala } from './testing/kambala';
import { kotak } from './testing/kotak';
import { multiTrade } from './testing/multiTrade';
import { paperTrade } from './testing/paperTrade';
import { upstox } from './testing/upstox';
import { defaultHeaders, limitOrder, type WireCase } from './testing/wire';
import { xts } from './testing/xts';
import { zerodha } from './testing/zerodha';

beforeEach(() => {
  followClock({ time: Date.UTC(2026, 7, 10, 4, 30), at: 0, rate: 0 });
  applyDeploymentSettings({
    gateway: {
      upstox_hft_url: 'https://hft.upstox.test/v2',
      upstox_pos_url: 'https://upstox.test/v2',
      zerodha_url: 'https://zerodha.test',
      angleOne_url: 'https://angel.test/secure',
      angelOneLoginUrl: 'https://login.angel.test',
      angelOneClientIp: '192.168.0.10',
      kotakLoginUrl: 'https://login.kotak.test',
      kambalaUrl: 'https://default.kambala.test',
      ipEchoUrl: 'https://ip.test/',
      hostLookupPassword: 'lookup-password',
      HOST_LOOKUP_V2_HOSTS: ['ajmera.test:3000'],
      servers: {},
    },
    account: { python_server_url: 'https://service.test/pavona' },
  } as unknown as DeploymentSettings);
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  followClock();
  vi.restoreAllMocks();
});

describe.each(
  Object.entries({ xts, multiTrade, paperTrade, upstox, kotak, zerodha, angelOne, greek, kambala }),
)('%s', (_broker, { account, headers, cases }) => {
  test.each(cases)('$name', async ({ call, reqPayload = {}, order_ids, account: own, ...expected }) => {
    const requests = answerWith(expected.sent);
    const broker = { ...account, ...own };
    const ask = brokerRequests[call] as (payload: unknown) => Promise<unknown>;
    const payloads: Partial<Record<typeof call, unknown>> = {
      fetchInteractiveLogin: broker,
      authenticateInteractiveXts: reqPayload,
    };
    const answer = ask(payloads[call] ?? { reqPayload, order_ids, broker });

    if (expected.failure) expect(catchErrors(await answer.catch(String))).toMatchObject(expected.failure);
    else expect(await answer).toMatchObject(expected.answer ?? { data: {} });
    // The call must not change the account, because the caller may save it afterwards.
    expect(broker).toEqual({ ...account, ...own });
    expect(requests).toEqual(
      expected.sent.map(({ to, headers: own, body }) => ({
        to,
        headers: own ?? { ...defaultHeaders, ...headers },
        body: plain(body),
      })),
    );
  });
});

test('a lookup without a unique key opens no session', async () => {
  const requests = answerWith([{ to: '', reply: { result: { connectionString: 'https://xts.test' } } }]);
  const call = { url: 'https://xts.test/hostlookup', appKey: 'key', secretKey: 'secret' };
  await expect(brokerRequests.authenticateInteractiveXts(call)).rejects.toThrow(
    'Invalid response from Host Lookup API.',
  );
  expect(requests).toHaveLength(1);
});

test('an order without an answer is given up, as one that the broker may have taken', async () => {
  vi.useFakeTimers();
  const send = ({ timeout }: HttpRequest) =>
    new Promise<never>((_, reject) => {
      if (timeout) setTimeout(() => reject(new HttpFailure('No answer')), timeout);
    });
  connectGateway({ http: { send }, log: () => {}, reportSubscriptionLimit: () => {} });
  const broker = { ...upstox.account, brokerServer: 'Upstox' } as BrokerAccount;
  const failure = brokerRequests.fetchXtsOrder({ reqPayload: limitOrder, broker }).catch(catchErrors);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(vi.getTimerCount()).toBe(0);
  expect(await Promise.race([failure, 'still waiting'])).toEqual({
    url: 'https://hft.upstox.test/v2/order/place',
    message: 'No answer',
    isError: true,
  });
});

/** Answers the requests in their order and keeps what was sent. */
const answerWith = (sent: WireCase['sent']) => {
  const requests: object[] = [];
  const send = async (request: HttpRequest) => {
    const { status = 200, reply = {} } = sent[requests.length] ?? {};
    const { method, url, headers, body } = request;
    requests.push({ to: `${method.toUpperCase()} ${url}`, headers, body: readBody(body, headers) });
    return { status, body: typeof reply === 'string' ? reply : JSON.stringify(reply) };
  };
  connectGateway({ http: { send }, log: () => {}, reportSubscriptionLimit: () => {} });
  return requests;
};

const readBody = (body: string | undefined, headers: HttpRequest['headers']): unknown => {
  if (body === undefined) return undefined;
  if (body.startsWith('jData={')) return { 'jData=': JSON.parse(body.slice('jData='.length)) };
  if (headers['Content-Type'] === 'text/plain') return { base64: JSON.parse(atob(body)) };
  if (headers['Content-Type'] === 'application/json') return JSON.parse(body);
  const form = Object.fromEntries(new URLSearchParams(body));
  return form.jData ? { jData: JSON.parse(form.jData) } : form;
};

/** A field without a value is not sent. */
const plain = (body: unknown): unknown => (body === undefined ? undefined : JSON.parse(JSON.stringify(body)));
