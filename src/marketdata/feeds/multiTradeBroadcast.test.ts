import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type WebSocket as ServerSocket, WebSocketServer } from 'ws';
import type { PositionsStoryRow } from '../../model';
import { legsOfChain, legsOfCustomStrikes, legsOfPositions } from '../pricedLegs';
import {
  allRequests,
  type BroadcastRequest,
  type BroadcastSockets,
  openBroadcast,
  readBroadcast,
} from './multiTradeBroadcast';

await vi.hoisted(() => import('../testing/nodeSockets'));

test('asks each exchange for its own, every instrument once', () => {
  const position = {
    instrument: 'NIFTY',
    netQuantity: -65,
    instrumentId: 7,
    moveAwayInstrumentId: 8,
    closeAwayInstrumentId: 0,
    moveToStrikes: [{ tradingSymbol: 'NIFTY 11AUG2026 CE 24600', instrumentId: 8 }],
  } as Partial<PositionsStoryRow> as PositionsStoryRow;
  const requests = allRequests({
    chain: legsOfChain('SENSEX', new Map([['80000CE', 5]])),
    custom: legsOfCustomStrikes(
      new Map([
        ['NIFTY 11AUG2026 CE 24500', 7],
        ['SENSEX 13AUG2026 CE 80000', 5],
      ]),
    ),
    positions: legsOfPositions([position, { ...position, netQuantity: 0, instrumentId: 9 }]),
    hasStory: true,
  });
  expect(requests.slice(0, 11).map(({ EXC }) => EXC)).toEqual([...Array(9).fill('NSECM'), 'BSECM', 'BSECM']);
  expect(requests.slice(11).map(({ EXC, SECID }) => `${EXC} ${SECID}`)).toEqual([
    'BSEFO 5',
    'NSEFO 7',
    'NSEFO 8',
  ]);
  expect(JSON.stringify(requests[11])).toBe('{"Message":"Broadcast","EXC":"BSEFO","SECID":"5"}');
});

test.each([
  [
    'two prices',
    ' {"SECID":"7","LTP":"12.50"}\n\n{"SECID":8,"LTP":3}\n\n ',
    [
      [7, 12.5],
      [8, 3],
    ],
  ],
  ['garbage between prices', '{"SECID":7,"LTP":1}\n\n{"SEC\n\n{"SECID":8,"LTP":3}', [[7, 1]]],
  ['nothing', '  ', []],
])('reads a frame with %s', (_, frame, prices) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(readBroadcast(frame)).toEqual(prices);
});

let server: WebSocketServer;
let address: string;
let sockets: BroadcastSockets;
/** What each connection has asked for, in the order in which the connections were made. */
let asked: string[][];
let connections: ServerSocket[];

const requestsFor = (count: number): BroadcastRequest[] =>
  Array.from({ length: count }, (_, id) => ({ Message: 'Broadcast', EXC: 'NSEFO', SECID: String(id) }));

const watch = {
  opened: vi.fn(),
  lost: vi.fn(),
  ended: vi.fn(),
  refused: vi.fn(),
  lacksSession: vi.fn(),
  pricesCame: vi.fn(),
  end: vi.fn(),
};
const openFive = (opening: BroadcastRequest[]) =>
  openBroadcast({ address, count: 5, opening, watch, onPrices: () => {} });

beforeEach(async () => {
  asked = [];
  connections = [];
  server = new WebSocketServer({ port: 0, host: '127.0.0.1' }).on('connection', (socket) => {
    const ids: string[] = [];
    asked.push(ids);
    connections.push(socket);
    socket.on('message', (data) => void ids.push(JSON.parse(String(data)).SECID));
  });
  await new Promise((resolve) => server.once('listening', resolve));
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  address = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
  sockets = openFive([{ Message: 'Broadcast', EXC: 'NSECM', SECID: 'opening' }]);
  await vi.waitFor(() => expect(asked.flat()).toEqual(['opening']));
  await vi.waitFor(() => expect(connections).toHaveLength(5));
});
afterEach(() => {
  sockets.close();
  vi.useRealTimers();
  for (const connection of connections) connection.terminate();
  server.close();
});

test('spreads the requests over the sockets, and asks again on one that was lost', async () => {
  sockets.ask(requestsFor(7));
  await vi.waitFor(() => expect(asked.flat()).toHaveLength(8));
  const pieces = asked.map((ids) => ids.filter((id) => id !== 'opening')).toSorted();
  expect(pieces).toEqual([[], ['0', '1'], ['2', '3'], ['4', '5'], ['6']]);

  const lost = asked.findIndex((ids) => ids.includes('2'));
  connections[lost]!.terminate();
  await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1));
  await vi.advanceTimersByTimeAsync(4900);
  expect(connections).toHaveLength(5);
  await vi.waitFor(() => expect(asked[5]).toEqual(['2', '3']));
  expect(connections).toHaveLength(6);
});

test('a socket that opens late asks for its piece then', async () => {
  sockets.close();
  asked = [];
  sockets = openFive([]);
  sockets.ask(requestsFor(7));
  await vi.waitFor(() => expect(asked.flat().toSorted()).toEqual(['0', '1', '2', '3', '4', '5', '6']));
});

test('nothing reconnects after the end, not even what was about to', async () => {
  connections[0]!.terminate();
  await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1));
  sockets.close();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(connections).toHaveLength(5);
});
