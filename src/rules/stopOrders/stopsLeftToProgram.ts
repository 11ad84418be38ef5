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
 * Stop losses that should stand at the broker, but that the broker has refused or not carried out. The program watches
 * them itself and places no order for them, until the trader or their trailing changes them.
 */

/** What a stop order was placed for. */
interface StopLoss {
  row: Pick<PositionsStoryRow, 'instrumentId' | 'tradingSymbol'>;
  record: SlTargetRecord;
}

interface Stops {
  /** The levels that are left to the program. */
  levels: Map<InstrumentId, string>;
  /** The stop losses whose orders this page has placed, by order id. The broker may still refuse these orders. */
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
  // A stop loss that is blank for a moment comes back if its exit is refused.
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

/** Finds the stop orders that the broker has taken first and refused later. */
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
