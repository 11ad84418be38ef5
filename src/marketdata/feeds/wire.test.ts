import { expect, test, vi } from 'vitest';
import { greekPacket } from '../../../sandbox/feeds/greek';
import { kotakIndexPacket, kotakScripPacket } from '../../../sandbox/feeds/kotak';
import type { BrokerAccount } from '../../model';
import type { Line } from '../line/openLine';
import type { PriceBatch } from '../records';
import type { PricedOptions } from '../usePricedOptions';
import { optionsRequest } from './angelOneRequests';
import { greekPrices, greekSubscriptions } from './greekBroadcast';
import { greekAddress, greekLogin } from './greekSocket';
import { DEFAULT_DIVIDERS, parseKotakFrame } from './kotakPackets';
import { KotakTalk } from './kotakTalk';

const frameOf = (...packets: Uint8Array[]) => new Uint8Array(Buffer.concat(packets)).buffer;
const legs = (underlying: string, ...ids: number[]) => ids.map((id) => ({ underlying, id }));
const options = (some: Partial<PricedOptions>): PricedOptions => ({
  chain: [],
  custom: [],
  positions: [],
  hasStory: false,
  ...some,
});

const scrip = kotakScripPacket(2, 7, 12_345);
const shortened = kotakScripPacket(2, 8, 100, 2).subarray(0, 100);
shortened.writeUInt16LE(100, 0);

test.each<[string, Uint8Array[], string[]]>([
  [
    'a scrip, an index, and a length of 4',
    [scrip, kotakIndexPacket(1, 26_000, 2_450_035, 'NIFTY 50 '), Uint8Array.of(4, 0, 0, 0), scrip],
    ['7 123.45', 'Nifty 50 24500.35', 'NIFTY 50 24500.35', '26000 24500.35'],
  ],
  ['an unlisted VIX', [kotakIndexPacket(1, 9, 1250, 'Vix')], ['INDIA VIX 12.5', 'Vix 12.5', '9 12.5']],
  ['an index without a token', [kotakIndexPacket(5, 0, 100, 'SENSEX')], ['SENSEX 1']],
  ['currency in the long form', [kotakScripPacket(3, 8, 835_000_000, 4)], ['8 83.5']],
  [
    'what is short, of another mode or empty',
    [shortened, kotakScripPacket(2, 8, 1, 3), kotakScripPacket(2, 0, 1), kotakScripPacket(2, 8, 0), scrip],
    ['7 123.45'],
  ],
  ['a cut end', [scrip, scrip.subarray(0, 30)], ['7 123.45']],
])('a Kotak frame with %s', (_, packets, expected) => {
  const prices: string[] = [];
  parseKotakFrame(frameOf(...packets), DEFAULT_DIVIDERS, (id, price) => prices.push(`${id} ${price}`));
  expect(prices).toEqual(expected);
});

test('Kotak is asked after the login, in hundreds, for each item once a connection', () => {
  const sent: { inputtoken?: string }[] = [];
  const line = { isOpen: () => true, send: (text: string) => sent.push(JSON.parse(text)) } as unknown as Line;
  const counts = () => sent.splice(0).map(({ inputtoken }) => inputtoken?.split(',').length ?? 'login');
  const wanted = options({ chain: legs('NIFTY', ...Array.from({ length: 250 }, (_, id) => id + 1)) });
  const talk = new KotakTalk();

  for (const code of [1117, '1119']) {
    talk.logIn(line, { token: { sid: 'sid' } } as BrokerAccount);
    talk.subscribeOptions(line, wanted);
    expect(counts()).toEqual(['login']);
    talk.handleKotakTextMessage(line, JSON.stringify([null, { message_code: code }]), wanted);
    expect(counts()).toEqual([7, 5, 100, 100, 50]);
    talk.subscribeOptions(line, { ...wanted, positions: legs('NIFTY', 250, 251, 251) });
    expect(counts()).toEqual([1]);
  }
});

test('the same options make the same request to AngelOne', () => {
  const request = optionsRequest(options({ chain: legs('NIFTY', 2, 1), custom: legs('SENSEX', 3) }));
  expect(optionsRequest(options({ chain: legs('SENSEX', 3), positions: legs('NIFTY', 1, 2, 1) }))).toBe(
    request,
  );
  expect(JSON.parse(request!).params.tokenList).toEqual([
    { exchangeType: 2, tokens: ['1', '2'] },
    { exchangeType: 4, tokens: ['3'] },
  ]);
});

const greek = {
  MarketUrl: 'https://greek.test:3333/a?b',
  token: { extra_data: '{"gscid":"U","sessionId":"S","Apollo_Port":"4444"}' },
} as BrokerAccount;

test('Greek finds the session inside the data of the login, and beside the data later', () => {
  expect(greekAddress(greek, 'Apollo_Port')).toBe('wss://greek.test:4444/a?b');
  expect(greekLogin(greek)).toBe(
    '{"request":{"data":{"gscid":"U","sessionId":"S","device_type":"0"},"response_format":"json","request_type":"subscribe","streaming_type":"login"}}',
  );
  expect(greekSubscriptions(greek, options({ chain: legs('SENSEX', 3) })).slice(1)).toEqual([
    '{"request":{"data":{"symbols":[{"token":"3","segment":"5"}]},"response_format":"json","gscid":"U","request_type":"subscribe","streaming_type":"binaryData"}}',
  ]);
});

const broadcast = (type: string) =>
  `{"response":{"svcName":"Broadcast","streaming_type":"${type}","data":{"depth":[1,,,2],"exchange_token":"7","indexCode":"26000","ltp":"12.5"}}}`;

test.each<[string, string | ArrayBuffer, PriceBatch]>([
  ['an index packet', frameOf(greekPacket('index', 26_000, 24_500.35)), [[26_000, 24_500.35]]],
  ['an option packet', frameOf(greekPacket('option', 45_678, 123.45)), [[45_678, 123.45]]],
  ['open interest', new ArrayBuffer(58), []],
  ['a byte too many', frameOf(greekPacket('index', 1, 1), Uint8Array.of(0)), []],
  ['the text of an option', btoa(broadcast('marketPicture')), [[7, 12.5]]],
  ['the plain text of an index', broadcast('index'), [[26_000, 12.5]]],
  ['another service', btoa(broadcast('index').replace('Broadcast', 'Login')), []],
  ['no JSON', '{"response', []],
])('a Greek dealer gets %s', (_, frame, prices) => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
  expect(greekPrices({ ...greek, isDealer: 1 }, frame)).toEqual(prices);
});
