import type { ApiReply } from '../../gateway';
import type { BrokerAccount, BrokersAlias } from '../../model';
import { askBroker } from '../../shell/gateway/page';
import { rowsIn } from '../freshReading';
import { positionsFormats } from './table';

/** The answer without the rows that the program does not trade; everything else stays as the broker sent it. */
const trimmed = (body: unknown, brokerName: BrokersAlias): unknown => {
  const { rowsOf, withRows, isTraded, tidy } = positionsFormats[brokerName];
  const rows = rowsOf(body);
  if (!rows) return body;
  const traded = isTraded ? rows.filter(isTraded) : rows;
  return withRows(body, tidy ? traded.map(tidy) : traded);
};

/** An account's positions: of its whole contracts, or of the day alone. */
export const fetchBrokerPositions = async (broker: BrokerAccount, isNetWise: boolean): Promise<ApiReply> => {
  const reqPayload = { clientId: broker.client_code, isNetWise };
  const { data } = await askBroker('fetchXtsPositions', { reqPayload, broker });
  rowsIn(data, positionsFormats[broker.brokerName].rowsOf);
  return { data: trimmed(data, broker.brokerName) };
};
