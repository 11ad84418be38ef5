import { once } from 'node:events';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { greekAddress, greekLogin } from '../../src/marketdata/feeds/greekSocket';
import { authorizeUpstox } from '../../src/marketdata/feeds/upstoxAuthorize';
import { type Sandbox, startSandbox } from '../index';

let sandbox: Sandbox;
beforeAll(async () => {
  sandbox = await startSandbox();
});
afterAll(() => sandbox.stop());

const connect = async (address: string) => {
  const socket = new WebSocket(address);
  await once(socket, 'open');
  return socket;
};

const refusalOf = async (socket: WebSocket, request: string) => {
  socket.send(request);
  const [, reason] = await once(socket, 'close');
  return String(reason);
};

test('an Upstox address serves one connection, which takes no text', async () => {
  const { MarketUrl, token } = sandbox.brokerAccount(sandbox.exchange.open('Upstox'));
  const address = (await authorizeUpstox(MarketUrl!, token!.interactive_token!))!;
  expect(await refusalOf(await connect(address), '{}')).toBe('Requests are binary frames');
  await expect(connect(address)).rejects.toThrow('401');
});

test('Greek wants base64 of a dealer', async () => {
  const dealer = sandbox.brokerAccount(sandbox.exchange.open('Greek', { isDealer: true }));
  const socket = await connect(greekAddress(dealer, 'Apollo_Port'));
  expect(await refusalOf(socket, greekLogin({ ...dealer, isDealer: 0 }))).toContain('base64');
});

test('AngelOne prices only what is asked for in its own segment', async () => {
  const { interactiveUserId, InteractiveApiKey, token } = sandbox.brokerAccount(
    sandbox.exchange.open('AngleOne'),
  );
  const address = `${sandbox.settings.marketData.angelOneMarketSocketUrl}?clientCode=${interactiveUserId}&feedToken=${token?.market_token}`;
  await expect(connect(address)).rejects.toThrow('401');

  const socket = await connect(`${address}&apiKey=${InteractiveApiKey}`);
  const [nifty, sensex] = ['99926000', '99919000'];
  const params = { mode: 1, tokenList: [{ exchangeType: 1, tokens: [sensex, nifty] }] };
  socket.send(JSON.stringify({ correlationID: 'test', action: 1, params }));
  const [frame] = await once(socket, 'message');
  expect([frame.length, frame.toString('latin1', 2, 10)]).toEqual([51, nifty]);
  socket.close();
});
