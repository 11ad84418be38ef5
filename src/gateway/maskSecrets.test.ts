import { expect, test } from 'vitest';
import { toBase64 } from './base64';
import { MASK, maskRepeated, maskSecrets } from './maskSecrets';

const cases: [name: string, given: unknown, masked: unknown][] = [
  [
    'a record, at any depth and in any letter case',
    { email: 'a@b.in', list: [{ PASSWORD: 's', proxyConfig: { host: 'h', password: 's' } }] },
    { email: 'a@b.in', list: [{ PASSWORD: MASK, proxyConfig: { host: 'h', password: MASK } }] },
  ],
  ['a form', 'api_key=k&api_secrets=s&x=1', `api_key=k&api_secrets=${MASK}&x=1`],
  ['JSON after its field name', 'jData={"uid":"u","code":"s"}', `jData={"uid":"u","code":"${MASK}"}`],
  ['JSON inside a field', { jData: '{"ucc":"u","mpin":"s"}' }, { jData: `{"ucc":"u","mpin":"${MASK}"}` }],
  ['JSON in base64', toBase64('{"gscid":"₹","sessionId":"s"}'), `{"gscid":"₹","sessionId":"${MASK}"}`],
  ['a session token inside a text', 'refused eyJhbGciOi.eyJzdWIi.s-_s', `refused ${MASK}`],
  [
    'a one-time code in an address',
    'https://h/pavona/broker_token/create-angle-one/7/123456',
    `https://h/pavona/broker_token/create-angle-one/7/${MASK}`,
  ],
  ['what has no secret', { a: 'x = 1', b: null, c: 2, d: '{no' }, { a: 'x = 1', b: null, c: 2, d: '{no' }],
];

test.each(cases)('masks %s', (_name, given, masked) => {
  expect(maskSecrets(given)).toEqual(masked);
});

test.each([
  ['a record', { data: { Password: 'hunter2', city: 'Pune' } }, 'hunter2'],
  ['a number', { mpin: 123456 }, '123456'],
  ['JSON after its field name', { body: 'jData={"uid":"Pune","code":"c0de"}' }, 'c0de'],
  ['a form', { body: 'client_secret=s%2B1x&redirect_uri=Pune' }, 's+1x'],
  ['JSON in base64', { data: toBase64('{"sessionId":"se55ion"}') }, 'se55ion'],
  ['a header', { authorization: 'Bearer se55ion' }, 'se55ion'],
  ['a session behind its key', { authToken: 'token Pune:se55ion' }, 'se55ion'],
  ['an address', { url: 'https://h/broker_token/create-angle-one/7/123456' }, '123456'],
])('masks a secret of %s where a refusal repeats it', (_name, sent, secret) => {
  const refusal = (repeated: string) => ({ status: 400, errors: [{ text: `No ${repeated} in Pune` }] });
  expect(maskRepeated(refusal(secret), sent)).toEqual(refusal(MASK));
});

test.each([
  ['in capitals', 'No SE55/ION+(X in Pune', `No ${MASK} in Pune`],
  ['in base64', `Refused: ${toBase64('No se55/ion+(x')}`, `Refused: ${toBase64(`No ${MASK}`)}`],
  [
    "in a dealer's reply",
    toBase64('{"id":12345678901234567890,"text":"No Se55\\/ion+(x"}'),
    toBase64(`{"id":"12345678901234567890","text":"No ${MASK}"}`),
  ],
  ['in an address', 'No se55%2Fion%2b(x in Pune', `No ${MASK} in Pune`],
  [
    'in URL-safe base64',
    `No ${toBase64('~~~?se55/ion+(x').replace('+', '-').replace('/', '_')}`,
    `No ${toBase64(`~~~?${MASK}`)}`,
  ],
  [
    'on both sides of a sign of the base64',
    toBase64('No se55/ion+(x so₹ se55/ion+(x'),
    toBase64(`No ${MASK} so₹ ${MASK}`),
  ],
  ['in no other base64', toBase64('{ "text": "Nobody" }'), toBase64('{ "text": "Nobody" }')],
])('masks a repeated secret %s', (_name, refusal, masked) => {
  expect(maskRepeated({ refusal }, { token: 'se55/ion+(x' })).toEqual({ refusal: masked });
});

test('leaves a refusal as it is where only a short secret was sent, or none', () => {
  const refusal = { message: 'Wrong pin 123', data: undefined };
  expect(maskRepeated(refusal, { pin: 123, otp: undefined })).toBe(refusal);
});

test('leaves the record itself alone and copies a cycle as a cycle', () => {
  const account: Record<string, unknown> = { id: 1, token: 's' };
  account.self = account;

  const masked = maskSecrets(account);

  expect(masked.self).toBe(masked);
  expect(masked.token).toBe(MASK);
  expect(account.token).toBe('s');
});

test('does not stop the program over a long word', () => {
  const text = `code ${'a'.repeat(200_000)}`;
  const start = performance.now();
  expect(maskSecrets(text)).toBe(text);
  // Masking takes a few milliseconds. If the text were searched from each of its letters, it would take half a minute.
  expect(performance.now() - start).toBeLessThan(5000);
});

test('does not stop the program over base64 in many layers', () => {
  const wrap = (text: string) => Array.from({ length: 22 }).reduce<string>(toBase64, text);
  const start = performance.now();
  expect(maskRepeated(wrap('No se55ion'), { token: 'se55ion' })).toBe(wrap(`No ${MASK}`));
  // Masking takes a few milliseconds. If each layer were read twice, it would take half a minute.
  expect(performance.now() - start).toBeLessThan(5000);
});
