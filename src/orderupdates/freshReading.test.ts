import { QueryClient } from '@tanstack/react-query';
import { afterEach, expect, it, vi } from 'vitest';
import type { BrokerAccount, BrokersAlias } from '../model';
import { askBroker } from '../shell/gateway/page';
import { readPositions, rowsIn } from './freshReading';
import { cancellableIds, ownPendingOrders, pendingOrders } from './orderRows/openOrders';
import { positionsFormats } from './positions/table';

vi.mock('../shell/gateway/page');
afterEach(() => void vi.useRealTimers());

const readAtZerodha = () =>
  readPositions(new QueryClient(), { id: 2, brokerName: 'Zerodha' } as BrokerAccount);

it('does not take an account for flat while the instrument files are missing', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const net = [{ exchange: 'NFO', product: 'NRML', instrument_token: 1, quantity: -65 }];
  vi.mocked(askBroker).mockResolvedValue({ data: { status: 'success', data: { net } } });
  await expect(readAtZerodha()).rejects.toThrow('without the instrument list');
});

it('gives a silent broker ten seconds', async () => {
  vi.useFakeTimers();
  vi.mocked(askBroker).mockReturnValue(new Promise<never>(() => {}));
  const failed = vi.fn();
  readAtZerodha().catch(failed);
  await vi.advanceTimersByTimeAsync(9999);
  expect(failed).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(failed).toHaveBeenCalled();
});

it.each<[BrokersAlias, answer: unknown, rows: number | 'fails']>([
  ['Kambala', [{ stat: 'Ok' }], 1],
  ['Kambala', [], 0],
  ['Kambala', { stat: 'Not_Ok', emsg: 'Error Occurred : 5 "no data"' }, 0],
  ['Kambala', { stat: 'Not_Ok', emsg: 'Session Expired' }, 'fails'],
  ['Kambala', { stat: 'Not_Ok', emsg: 'No database connection' }, 'fails'],
  ['Kambala', {}, 'fails'],
  ['Kambala', '<html>no data</html>', 'fails'],
  ['AngleOne', { status: true, data: null }, 0],
  ['AngleOne', { status: false, message: 'Invalid Token', data: null }, 'fails'],
  ['Kotak', { stat: 'Not_Ok', stCode: 5203, errMsg: 'No Data' }, 0],
  ['Kotak', { stCode: 1008, data: [] }, 'fails'],
  ['xts', { type: 'success', result: {} }, 0],
  ['xts', { type: 'error', result: {} }, 'fails'],
  ['Greek', { data: [] }, 0],
  ['Greek', { message: 'Try later' }, 'fails'],
  ['Zerodha', null, 'fails'],
])('positions from %s as %j: %s', (kind, answer, expected) => {
  const read = () => rowsIn(answer, positionsFormats[kind].rowsOf);
  if (expected === 'fails') expect(read).toThrow();
  else expect(read()).toHaveLength(expected);
});

it.each<[BrokersAlias, status: string, id: string, rejected: string]>([
  ['AngleOne', 'orderstatus', 'orderid', 'rejected'],
  ['multitrade', 'status', 'order_id', 'Reject'],
  ['Zerodha', 'status', 'order_id', 'REJECTED'],
  ['Greek', 'order_status', 'gorderid', 'RMS Rejected'],
  ['Kambala', 'status', 'norenordno', 'REJECTED'],
  ['Upstox', 'status', 'order_id', 'rejected'],
  ['Kotak', 'ordSt', 'nOrdNo', 'rejected'],
])(
  'at %s a chased order is pending and can be cancelled, a rejected one not',
  (kind, status, id, rejected) => {
    const rows = ['Open Pending', 'modified', 'OPEN', rejected, 'Cancelled'].map((word, place) => ({
      [status]: word,
      stat: word,
      [id]: place,
    }));
    expect(cancellableIds(rows, kind)).toEqual(['0', '1', '2']);
    expect(pendingOrders(rows, kind)).toHaveLength(3);
  },
);

it('takes a pending order at Kotak for the program’s own unless something says otherwise', async () => {
  const pending = (row: object) => ({ ordSt: 'open', stat: 'open', trnsTp: 'B', qty: 65, ...row });
  const rows = [{}, { strategyCode: 'PV' }, { GuiOrdId: 'G1' }, { strategyCode: 'ALGO' }].map(pending);
  expect(await ownPendingOrders(rows, 'Kotak')).toHaveLength(2);
});
