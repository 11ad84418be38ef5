import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { followClock } from '../model/clock';
import type { BrokerAccount } from '../model/records';
import { catchErrors } from './brokerReplies';
import { brokerRequests } from './brokerRequests';
import { change, limitOrder } from './brokers/testing/wire';
import { HttpFailure } from './httpFailure';
import type { ApiRequestOptions, GatewaySurroundings, HttpReply, HttpRequest } from './records';
import { callAPI } from './requestCore';
import { connectGateway } from './surroundings';

const proxyConfig = { host: '10.0.0.1', port: '8080', username: 'trader', password: 'hidden' };
const url = 'https://broker.test/interactive/orders?x=1';

let requests: (HttpRequest & { by?: string })[];
let answer: () => HttpReply;
let surroundings: GatewaySurroundings;

beforeEach(() => {
  requests = [];
  answer = () => ({ status: 200, body: '{}' });
  const sendThrough = (by?: string) => async (request: HttpRequest) => {
    requests.push({ ...request, by });
    return answer();
  };
  surroundings = {
    http: { send: sendThrough(), through: ({ host }) => ({ send: sendThrough(host) }) },
    log: vi.fn(),
    reportSubscriptionLimit: vi.fn(),
  };
  connectGateway(surroundings);
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => {
  followClock();
  vi.restoreAllMocks();
});

const failureOf = (options: Partial<ApiRequestOptions> = {}): Promise<string> =>
  callAPI({ url, data: {}, ...options }).then(() => 'no failure', String);

describe('the request', () => {
  test('a form is encoded as forms are, and a text goes out as it is', async () => {
    await callAPI({
      url,
      brokerName: 'multitrade',
      data: { a: 1, b: 'two words', c: '{"d":"é&"}', e: undefined },
    });
    await callAPI({ url, brokerName: 'Kambala', data: 'jData={"a":"é"}' });
    expect(requests.map(({ body }) => body)).toEqual([
      'a=1&b=two+words&c=%7B%22d%22%3A%22%C3%A9%26%22%7D',
      'jData={"a":"é"}',
    ]);
  });

  test('only MultiTrade gets a new connection each time', async () => {
    await callAPI({ url, brokerName: 'multitrade' });
    await callAPI({ url, brokerName: 'xts' });
    expect(requests.map(({ newConnection }) => newConnection)).toEqual([true, false]);
  });

  test("goes through the account's proxy, and directly when that cannot be set up or chosen", async () => {
    await callAPI({ url, proxyConfig });
    await callAPI({ url, proxyConfig: { ...proxyConfig, host: '' } });
    surroundings.http.through = () => {
      throw new Error('Invalid URL');
    };
    await callAPI({ url, proxyConfig });
    delete surroundings.http.through;
    await callAPI({ url, proxyConfig });
    expect(requests.map(({ by }) => by)).toEqual(['10.0.0.1', undefined, undefined, undefined]);
    expect(console.error).toHaveBeenCalledExactlyOnceWith('Proxy Initialization Error:', 'Invalid URL');
  });
});

test.each([
  { body: '{"a":[1.5,"x"]}', read: { a: [1.5, 'x'] } },
  { body: '<html>busy</html>', read: '<html>busy</html>' },
  { body: '1100000012345678901', read: '1100000012345678901' },
  {
    body: '{"id":1100000012345678901,"s":"a: 1100000012345678901, \\"b","f":0.1234567890123456,"t":1735200000000000}',
    read: {
      id: '1100000012345678901',
      s: 'a: 1100000012345678901, "b',
      f: 0.1234567890123456,
      t: 1735200000000000,
    },
  },
])('reads the reply $body', async ({ body, read }) => {
  answer = () => ({ status: 201, body });
  expect(await callAPI({ url })).toEqual(read);
});

describe('a failure is thrown as text', () => {
  test('with the reply that refused the call, and a line feed', async () => {
    answer = () => ({ status: 500, body: '{"description":"x"}' });
    const text = await failureOf();
    expect(text.endsWith('}\n')).toBe(true);
    expect(catchErrors(text)).toEqual({
      url,
      message: 'The server answered with status 500',
      statusCode: 500,
      errorData: { description: 'x' },
      isError: true,
    });
    expect(surroundings.log).toHaveBeenCalledExactlyOnceWith(
      'error',
      `API Call Error 500: post ${url}`,
      expect.objectContaining({ PayloadData: {}, error: { description: 'x' } }),
    );
  });

  test('without a status when no reply came', async () => {
    answer = () => {
      throw new HttpFailure('No answer within 10 ms');
    };
    expect(catchErrors(await failureOf())).toEqual({ url, message: 'No answer within 10 ms', isError: true });
    expect(surroundings.log).toHaveBeenCalledWith('error', `API Call Error post ${url}`, expect.anything());
  });

  test('which tells when the request has never left', async () => {
    answer = () => {
      throw new HttpFailure('connect ECONNREFUSED', true);
    };
    expect(catchErrors(await failureOf())).toMatchObject({ notSent: true });
  });

  test('without a line feed when it was not the call that failed', async () => {
    const data: Record<string, unknown> = {};
    data.self = data;
    const text = await failureOf({ data });
    expect(text.endsWith('}')).toBe(true);
    expect(catchErrors(text)).toMatchObject({ url, message: 'An unexpected error occurred.', isError: true });
    expect(requests).toEqual([]);
  });
});

describe('the log', () => {
  test('names a successful call with its body and its proxy, without their secrets', async () => {
    await callAPI({ url, data: { qty: 1, Password: 'hidden' }, proxyConfig });
    expect(surroundings.log).toHaveBeenCalledExactlyOnceWith(
      'info',
      'API Call Success 200: post /interactive/orders',
      {
        logContext: undefined,
        PayloadData: { qty: 1, Password: '***' },
        proxyConfig: { ...proxyConfig, password: '***' },
      },
    );
  });

  test.each([
    { options: { method: 'get' }, success: 0, failure: 1 },
    { options: { needLog: false }, success: 0, failure: 1 },
    { options: { brokerName: 'PaperTrade' }, success: 0, failure: 1 },
    { options: { url: 'https://xts.test/instruments/quotes' }, success: 0, failure: 0 },
    { options: { url: 'https://prices.test/pricefeed/nse/HAL' }, success: 0, failure: 0 },
  ] as { options: Partial<ApiRequestOptions>; success: number; failure: number }[])(
    'has $success lines of success and $failure of failure for $options',
    async ({ options, success, failure }) => {
      await callAPI({ url, ...options });
      expect(surroundings.log).toHaveBeenCalledTimes(success);
      answer = () => ({ status: 400, body: '' });
      await failureOf(options);
      expect(surroundings.log).toHaveBeenCalledTimes(success + failure);
    },
  );

  test('shows of a sign-in the e-mail address alone, and nothing when it fails', async () => {
    const data = { email: 'a@b.in', password: 'hidden', city: 'Pune' };
    const signIn = { url: 'https://service.test/auth/login', data };
    await callAPI(signIn);
    answer = () => ({ status: 401, body: '{}' });
    await failureOf(signIn);
    const bodies = vi.mocked(surroundings.log).mock.calls.map(([, , details]) => details.PayloadData);
    expect(bodies).toEqual([{ email: 'a@b.in' }, {}]);
  });

  test('names the account of each order, change and cancellation, whether it succeeds or not', async () => {
    const token = { interactive_token: 'token', interactive_url: 'https://xts.test' };
    const broker = {
      id: 2,
      brokerServer: 'XTS-Other',
      brokerName: 'xts',
      tag: 'Aunt',
      token,
    } as BrokerAccount;
    for (const status of [200, 400]) {
      answer = () => ({ status, body: '{}' });
      await Promise.allSettled([
        brokerRequests.fetchXtsOrder({ reqPayload: limitOrder, broker }),
        brokerRequests.fetchXtsModifyOrder({ reqPayload: change, broker }),
        brokerRequests.fetchXtsCancelOrder({ reqPayload: 1, broker }),
      ]);
    }
    const accounts = vi.mocked(surroundings.log).mock.calls.map(([, , details]) => details.account);
    expect(accounts).toEqual(Array(6).fill('Aunt'));
  });

  test('does not fail a call that has gone through', async () => {
    vi.mocked(surroundings.log).mockImplementation(() => {
      throw new Error('The disk is full');
    });
    expect(await callAPI({ url, data: {} })).toEqual({});
  });
});

test('the log record learns how long the call and the action took', async () => {
  const after = (time: number) => () => {
    followClock({ time, at: 0, rate: 0 });
    return { status: 200, body: '{}' };
  };
  const logContext = { executedAt: 1_000, latency: 1_200, message: 'User Action' };
  answer = after(1_500);
  await callAPI({ url, data: { qty: 1, token: 'hidden' }, logContext });
  expect(logContext).toEqual({
    executedAt: 1_000,
    latency: 300,
    executionTime: 200,
    message: 'User Action',
    reqPayload: '{"qty":1,"token":"***"}',
  });

  const failed = { executedAt: 1_000, latency: 1_200 };
  answer = () => ({ ...after(1_500)(), status: 400 });
  await failureOf({ logContext: failed });
  expect(failed).toEqual({ executedAt: 1_000, latency: 300, executionTime: 500 });
});

test.each([
  { remaining: 49, reported: [[49]] },
  { remaining: 50, reported: [] },
  { remaining: undefined, reported: [] },
])('$remaining free XTS subscriptions are reported as $reported', async ({ remaining, reported }) => {
  const result = { Remaining_Subscription_Count: remaining };
  answer = () => ({ status: 400, body: JSON.stringify({ result }) });
  await failureOf({ url: 'https://xts.test/instruments/subscription' });
  expect(vi.mocked(surroundings.reportSubscriptionLimit).mock.calls).toEqual(reported);
  expect(surroundings.log).not.toHaveBeenCalled();
});
