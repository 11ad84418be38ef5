import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import type { FlowResult } from '../../execution';
import { isLeaving, type LegsInput } from '../../execution/page';
import type { LogContext } from '../../gateway';
import {
  accountLabel,
  type BrokerAccount,
  findNearestMultiple,
  getInstrumentDetails,
  indexContractExpirationsKey,
  isValidValue,
  now,
  type PositionsStoryRow,
  setting,
  type UserSettings,
} from '../../model';
import type { SlTargetRecord } from '../../orderupdates';
import {
  moveStopLoss,
  readSlTarget,
  removeSlTargets,
  type SlTargetKind,
  writeSlTarget,
} from '../../orderupdates/page';
import { readQtyCode } from '../quantityCode';
import { areStopsAtBroker } from '../stopOrders/areStopsAtBroker';
import { noteStopNotPassed, noteStopPassed } from '../stopOrders/passedStops';
import { type LoneOrders, placeAlone } from './placeAlone';
import { decideLevel, type RuleOrder, reachedLevel, trailStopLoss } from './positionRules';

/** What the rules on each tick use of the page. Orders settle when the broker has answered; no rule waits for them. */
export interface TickPage extends LoneOrders {
  cache: QueryClient;
  settings: UserSettings;
  primary: BrokerAccount;
  /** What the user trades by default. */
  orderQuantity: number;
  placeLegs: (legs: LegsInput) => Promise<FlowResult>;
  /** Asks the XTS server for a last price, which then stands in the quote cache. */
  fetchQuote: (instrumentId: number) => Promise<unknown>;
}

/** Tests a new price against the stop loss and the target of its position, and lets the stop loss trail. */
export const followPosition = (row: PositionsStoryRow, price: number, page: TickPage): void => {
  const { cache } = page;
  const id = row.instrumentId;
  const sl = readSlTarget(cache, 'sl', id);
  const target = readSlTarget(cache, 'target', id);
  if (!isValidValue(sl?.value) && !isValidValue(target?.value)) return;
  if (row.netQuantity === 0) {
    removeSlTargets(cache, id);
    return;
  }
  const reached = reachedLevel(row, { sl, target }, price);
  if (reached !== 'sl') noteStopNotPassed(cache, id);
  if (reached && !isLeaving(cache, page.primary.id, row)) {
    exitFunction(reached, (reached === 'sl' ? sl : target) ?? {}, row, price, page);
  }

  const isBeyond = row.netQuantity < 0 ? price > Number(sl?.value) : price < Number(sl?.value);
  if (sl?.trailing && isValidValue(sl.value) && !isBeyond) updateTrailingStopLoss(row, price, page);
};

const exitFunction = (
  kind: SlTargetKind,
  record: SlTargetRecord,
  row: PositionsStoryRow,
  price: number,
  page: TickPage,
): void => {
  const { cache, settings, primary, orderQuantity } = page;
  const { fraction, action } = readQtyCode(record.qty);
  if (kind === 'sl' && action !== 'A' && areStopsAtBroker(settings, primary)) {
    noteStopPassed(cache, primary, row);
    return;
  }

  const brokerId = accountLabel(primary);
  const contracts = cache.getQueryData(indexContractExpirationsKey);
  const { LotSize: lotSize } = getInstrumentDetails(contracts, row.instrument, row.expiry);
  // A position smaller than a lot means that the lot size is not that of its contract.
  if (!lotSize || lotSize > Math.abs(row.netQuantity)) {
    enqueueSnackbar(`Lot size not found for ${row.instrument}`, { variant: 'error', brokerId });
    return;
  }
  const { orders, records, quantity } = decideLevel(kind, record.qty, row, price, settings, {
    lotSize,
    orderQuantity,
    toWholeLots: (units, lot) => findNearestMultiple(cache, units, lot),
  });
  const word = kind === 'sl' ? 'SL' : 'TARGET';
  const logContext = {
    strikePrice: row.strikePrice,
    orderQty: quantity,
    qty: fraction,
    qtyType: action,
    Ltp: price,
    predefinedValue: Math.abs(setting(settings, kind === 'sl' ? 'predefined_sl' : 'predefined_target') ?? 0),
    message: `User Action ${word} Triggered`,
    executedAt: now(),
    queryData: record,
  };
  // The records change first: the next tick must not find the level that has been reached.
  for (const changed of Object.keys(records) as SlTargetKind[]) {
    writeSlTarget(cache, changed, row.instrumentId, records[changed]!);
  }
  placeOrders(orders, row, logContext, page);
  enqueueSnackbar(`${word} triggered for ${row.tradingSymbol}`, { variant: 'success', brokerId });
};

const placeOrders = (
  orders: RuleOrder[],
  row: PositionsStoryRow,
  logContext: LogContext,
  page: TickPage,
): void => {
  const { derivativeType } = row;
  const legs = orders.map(({ side, quantity, ...option }) => ({
    ...option,
    derivativeType,
    action: side,
    netQuantity: quantity,
  }));
  // The move of a bought position is no roll: its sell is the exit, which waits for nothing.
  if (legs.length > 1 && row.netQuantity < 0) void page.placeLegs({ orders: legs, logContext, isRoll: true });
  else for (const leg of legs) void placeAlone(page, leg, logContext);
};

const updateTrailingStopLoss = (
  row: PositionsStoryRow,
  price: number,
  { cache, settings }: TickPage,
): void => {
  const record = readSlTarget(cache, 'sl', row.instrumentId);
  const next = record && trailStopLoss(record, row, price, settings);
  if (next) moveStopLoss(cache, row.instrumentId, next);
};
