import { expect, it } from 'vitest';
import { failureSaying } from '../shell/account';
import { reasonOf } from './replies';

const failed = (record: object) => new Error(JSON.stringify({ isError: true, ...record }));

it.each([
  [
    failed({ message: 'other side closed' }),
    'The account service did not answer. Your change may not be saved.',
  ],
  [failed({ message: 'Failed', statusCode: 500, errorData: { message: 'Busy' } }), 'Busy'],
  [
    failed({ message: 'The server answered with status 500', statusCode: 500 }),
    'The server answered with status 500',
  ],
  [failureSaying('The answer cannot be read.'), 'The answer cannot be read.'],
  [new Error('Invalid code'), 'Invalid code'],
])('tells why a request has failed: %s', (failure, reason) => {
  expect(reasonOf(failure)).toBe(reason);
});
