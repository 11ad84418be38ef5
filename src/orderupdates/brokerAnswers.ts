import { catchErrors } from '../gateway';
import type { BrokerRow } from './brokerRows';

/** Some brokers answer with a refusal if there is nothing to list. */
const NO_DATA = /\bno data\b/i;

const saysNoData = (answer: unknown): boolean => NO_DATA.test(JSON.stringify(answer) ?? '');

/** Brokers refuse under the HTTP status of a success as well, and each marks that in its own way. */
const isRefusal = ({ stat, status, success, type, stCode = 200 }: BrokerRow): boolean =>
  stat === 'Not_Ok' ||
  success === false ||
  type === 'error' ||
  Number(stCode) !== 200 ||
  [false, 'error', 'unsuccessful'].includes(status as string | boolean);

const isSuccess = (body: BrokerRow): boolean =>
  body.stat === 'Ok' ||
  body.type === 'success' ||
  [true, 'success', 'successful'].includes(body.status as string | boolean) ||
  body.data === null;

/** The rows of an answer; none for a success without rows. Throws on a refusal, and on what cannot be read. */
export const rowsIn = (body: unknown, rowsOf: (body: unknown) => BrokerRow[] | undefined): BrokerRow[] => {
  if (body instanceof Object) {
    const answer = body as BrokerRow;
    const isRefused = isRefusal(answer);
    const rows = isRefused ? undefined : rowsOf(body);
    if (rows?.length) return rows;
    if (saysNoData(answer)) return [];
    if (isRefused) throw new Error(`The broker has refused the request: ${JSON.stringify(answer)}`);
    const hasList = Array.isArray(body) || 'data' in body || 'result' in body;
    if (isSuccess(answer) || (rows && hasList)) return [];
  }
  throw new Error('The answer of the broker cannot be read.');
};

/** Whether a failed request says "no data": some brokers answer that with the HTTP status of a failure. */
export const isNoData = (failure: unknown): boolean =>
  Boolean(failure) && saysNoData(catchErrors(failure).errorData);
