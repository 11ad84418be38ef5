import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import {
  accountLabel,
  type BrokerAccount,
  type InstrumentId,
  isValidValue,
  type PositionsStoryRow,
  perPage,
} from '../../model';
import type { SlTargetRecord } from '../../orderupdates';
import { isRefusedStopLoss, type ReportedOrder, rejectionText } from '../../orderupdates/page';

/*
 * Stop losses that were to stand at the broker, and that he has refused or not carried out. The program watches them
 * itself and places no order for them, until the trader or their trailing changes them.
 */

/** What a stop order was placed for. */
interface StopLoss {
  row: Pick<PositionsStoryRow, 'instrumentId' | 'tradingSymbol'>;
  record: SlTargetRecord;
}

interface Stops {
  /** Left to the program. */
  levels: Map<InstrumentId, string>;
  /** By order id, those of this page that the broker may still refuse. */
  placed: Map<string, StopLoss>;
}

const stopsOf = perPage((): Stops => ({ levels: new Map(), placed: new Map() }));

const levelOf = ({ value, qty }: SlTargetRecord): string => `${Number(value)} ${qty ?? ''}`;

export const leaveToProgram = (cache: QueryClient, { row, record }: StopLoss): void =>
  void stopsOf(cache).levels.set(row.instrumentId, levelOf(record));

export const isLeftToProgram = (
  cache: QueryClient,
  { instrumentId, netQuantity }: Pick<PositionsStoryRow, 'instrumentId' | 'netQuantity'>,
  record: SlTargetRecord | undefined,
): boolean => {
  const { levels } = stopsOf(cache);
  const level = levels.get(instrumentId);
  if (level === undefined) return false;
  const isIt = record !== undefined && levelOf(record) === level;
  // One that is blank for a moment comes back if its exit is refused.
  const isOver = netQuantity === 0 || (!isIt && isValidValue(record?.value));
  if (isOver) levels.delete(instrumentId);
  return isIt && !isOver;
};

export const noteRefused = (cache: QueryClient, primary: BrokerAccount, stopLoss: StopLoss): void => {
  leaveToProgram(cache, stopLoss);
  const notice = `SL of ${stopLoss.row.tradingSymbol} does not stand at the broker: the program watches it while it runs.`;
  enqueueSnackbar(notice, { variant: 'warning', brokerId: accountLabel(primary) });
};

export const notePlaced = (cache: QueryClient, orderId: string, stopLoss: StopLoss): void =>
  void stopsOf(cache).placed.set(orderId, stopLoss);

/** A broker may take an order first, and refuse it later. */
export const findRefused = (
  cache: QueryClient,
  primary: BrokerAccount,
  orders: readonly ReportedOrder[],
): void => {
  const { placed } = stopsOf(cache);
  for (const order of orders.filter(isRefusedStopLoss)) {
    const stopLoss = placed.get(order.id);
    if (!stopLoss) continue;
    placed.delete(order.id);
    if (order.state === 'rejected')
      enqueueSnackbar(rejectionText(order), { variant: 'error', brokerId: accountLabel(primary) });
    noteRefused(cache, primary, stopLoss);
  }
};
