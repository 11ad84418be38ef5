import type { ApiReply } from '../../gateway';
import type { BrokerAccount, BrokersAlias } from '../../model';
import { askBroker } from '../../shell/gateway/page';
import { isNoData, rowsIn } from '../brokerAnswers';
import { positionsFormats } from './table';

/** The answer without the rows that the program does not trade; everything else stays as the broker sent it. */
const trimmed = (body: unknown, brokerName: BrokersAlias): unknown => {
  const { rowsOf, withRows, isTraded, tidy } = positionsFormats[brokerName];
  const rows = rowsOf(body);
  if (!rows) return body;
  const traded = isTraded ? rows.filter(isTraded) : rows;
  return withRows(body, tidy ? traded.map(tidy) : traded);
};

/**
 * Asks a broker for an account's positions: of its whole contracts, or of the day alone. A refusal throws. Taken for
 * "no positions", it would leave what the account holds without a stop loss.
 */
export const fetchBrokerPositions = async (broker: BrokerAccount, isNetWise: boolean): Promise<ApiReply> => {
  const { rowsOf, withRows } = positionsFormats[broker.brokerName];
  const reqPayload = { clientId: broker.client_code, isNetWise };
  const { data } = await askBroker('fetchXtsPositions', { reqPayload, broker }).catch((failure) => {
    if (!isNoData(failure)) throw failure;
    return { data: withRows(undefined, []) };
  });
  rowsIn(data, rowsOf);
  return { data: trimmed(data, broker.brokerName) };
};
