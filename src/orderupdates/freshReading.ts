import type { QueryClient } from '@tanstack/react-query';
import { loadOrderBook } from '../execution/page';
import { type ApiReply, catchErrors } from '../gateway';
import { type BrokerAccount, setting, userSettingsKey, within } from '../model';
import { getInstrumentData, instrumentsOf } from '../model/page';
import { askBroker } from '../shell/gateway/page';
import type { BrokerRow } from './brokerRows';
import { bookRows } from './orderRows/normalizeRows';
import { buildStory } from './positions/constructPositionsStory';
import { positionsFormats } from './positions/table';
import type { Holding } from './records';

/*
 * What an account holds and has ordered, asked of its broker now. Orders are sized from these readings, so one that
 * is in any doubt fails: taken for "nothing", it would open or close whole positions.
 */

const PATIENCE_MS = 10_000;

/** Some brokers refuse to list nothing. */
const NO_DATA = /\bno data\b/i;

const saysNoData = (answer: unknown): boolean => NO_DATA.test(JSON.stringify(answer) ?? '');

/** Brokers refuse under the HTTP status of a success too, each with a mark of its own. */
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

/** Whether a failed request says so: some brokers answer it with the HTTP status of a failure. */
export const isNoData = (failure: unknown): boolean =>
  Boolean(failure) && saysNoData(catchErrors(failure).errorData);

const read = async (
  request: Promise<ApiReply>,
  rowsOf: (body: unknown) => BrokerRow[] | undefined,
): Promise<BrokerRow[]> => {
  let reply: ApiReply;
  try {
    reply = await within(PATIENCE_MS, request);
  } catch (failure) {
    if (isNoData(failure)) return [];
    throw failure;
  }
  return rowsIn(reply.data, rowsOf);
};

export const readOrderBook = (account: BrokerAccount): Promise<BrokerRow[]> =>
  read(loadOrderBook(account), (body) => bookRows(body, account.brokerName));

export const readPositions = async (cache: QueryClient, account: BrokerAccount): Promise<Holding[]> => {
  const { brokerName, client_code: clientId } = account;
  const { rowsOf, withRows, tidy } = positionsFormats[brokerName];
  const isNetWise = setting(cache.getQueryData(userSettingsKey), 'isNetWise');
  const request = askBroker('fetchXtsPositions', { reqPayload: { clientId, isNetWise }, broker: account });
  const rows = await read(request, rowsOf);
  const instruments = await getInstrumentData();
  const story = buildStory(brokerName, withRows(undefined, tidy ? rows.map(tidy) : rows), {
    instruments,
    feedBroker: brokerName,
    lookupBroker: brokerName,
    movesByExchangeInterval: false,
    initialMoveTo: 0,
  }).rows;
  // Some brokers' rows are known as options only by the instrument list.
  if (rows.length > 0 && story.length === 0 && instrumentsOf(instruments, brokerName).rows.length === 0)
    throw new Error('The positions cannot be read without the instrument list.');
  return story;
};
