import { expect, it } from 'vitest';
import type { BrokersAlias } from '../model';
import { rowsIn } from './freshReading';
import { cancellableIds, pendingOrders } from './orderRows/openOrders';
import { positionsFormats } from './positions/table';

it.each<[BrokersAlias, answer: unknown, rows: number | 'fails']>([
  ['Kambala', [{ stat: 'Ok' }], 1],
  ['Kambala', [], 0],
  ['Kambala', { stat: 'Not_Ok', emsg: 'Error Occurred : 5 "no data"' }, 0],
  ['Kambala', { stat: 'Not_Ok', emsg: 'Session Expired' }, 'fails'],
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
