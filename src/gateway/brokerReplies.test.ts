import { expect, it } from 'vitest';
import type { BrokersAlias } from '../model/records';
import { catchErrors, getOrderId, isRefusal } from './brokerReplies';

it.each<[BrokersAlias, unknown, string]>([
  ['xts', { result: { AppOrderID: 1100012345 } }, '1100012345'],
  ['Kotak', { nOrdNo: '250601000001' }, '250601000001'],
  ['Upstox', { data: { order_id: 'u1' } }, 'u1'],
  ['AngleOne', { data: { orderid: 'a1' } }, 'a1'],
  ['Kambala', { norenordno: 0 }, ''],
  ['Zerodha', null, ''],
  ['Greek', { data: { orderid: 'g1' } }, ''],
])('finds the order id of %s', (broker, data, id) => {
  expect(getOrderId({ data }, broker)).toBe(id);
});

it('reads the error record that a failure carries', () => {
  const record = { message: 'Bad Request', statusCode: 400, isError: true };
  const text = `${JSON.stringify(record)}\n`;
  expect(catchErrors(text)).toEqual(record);
  expect(catchErrors(new Error(`Error invoking 'fetchXtsOrder': Error: ${text}`))).toEqual(record);
});

it.each([new Error('socket closed'), 'null', undefined])('always gives a message: %s', (failure) => {
  expect(catchErrors(failure).message).toBeTruthy();
});

it.each([
  [400, true],
  [401, true],
  [408, false],
  [429, false],
  [502, false],
  [undefined, false],
])('takes a failure with status %s for a refusal: %s', (statusCode, refused) => {
  expect(isRefusal(JSON.stringify({ message: 'failed', isError: true, statusCode }))).toBe(refused);
});
