import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import type { FlowResult } from '../../execution';
import type { LegsInput } from '../../execution/page';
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
  writeSlTargetForNow,
} from '../../orderupdates/page';
import { generateId } from '../generateId';
import { readQtyCode } from '../quantityCode';
import { areStopsAtBroker } from '../stopOrders/areStopsAtBroker';
import { missedByBroker, noteStopNotPassed } from '../stopOrders/passedStops';
import { type LoneOrders, placeAlone } from './placeAlone';
import {
  decideLevel,
  type LevelDecision,
  type RuleOrder,
  reachedLevel,
  trailStopLoss,
} from './positionRules';
import { hasFailed, isEqual, isPausing, isSpentBy, type TriedLevel } from './triedLevels';
import { withoutLeaving } from './withoutLeaving';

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
  if (reached !== 'sl') noteStopNotPassed(sl);
  if (reached) {
    const record = (reached === 'sl' ? sl : target) ?? {};
    const rest = withoutLeaving(page, row, readQtyCode(record.qty).action === 'E');
    if (rest) exitFunction(reached, record, rest, price, page);
  }

  const isBeyond = row.netQuantity < 0 ? price > Number(sl?.value) : price < Number(sl?.value);
  if (sl?.trailing && isValidValue(sl.value) && !isBeyond) updateTrailingStopLoss(row, price, page);
};

const WORDS = { sl: 'SL', target: 'TARGET' } as const;

/** What its level makes of a position; nothing while the lot size is not known. */
const decide = (
  kind: SlTargetKind,
  { qty }: SlTargetRecord,
  row: PositionsStoryRow,
  price: number,
  { cache, settings, orderQuantity }: TickPage,
): LevelDecision | undefined => {
  const contracts = cache.getQueryData(indexContractExpirationsKey);
  const { LotSize: lotSize } = getInstrumentDetails(contracts, row.instrument, row.expiry);
  // A position smaller than a lot means that the lot size is not that of its contract.
  if (!lotSize || lotSize > Math.abs(row.netQuantity)) return undefined;
  return decideLevel(kind, qty, row, price, settings, {
    lotSize,
    orderQuantity,
    toWholeLots: (units, lot) => findNearestMultiple(cache, units, lot),
  });
};

const exitFunction = (
  kind: SlTargetKind,
  record: SlTargetRecord,
  row: PositionsStoryRow,
  price: number,
  page: TickPage,
): void => {
  const { cache, settings, primary } = page;
  const { fraction, action } = readQtyCode(record.qty);
  const isAtBroker = kind === 'sl' && action !== 'A' && areStopsAtBroker(settings, primary);
  const due = isAtBroker ? missedByBroker(cache, primary, row, record) : record;
  const level = `${WORDS[kind]} of ${row.tradingSymbol}`;
  if (!due || isPausing(cache, level)) return;

  const brokerId = accountLabel(primary);
  const decision = decide(kind, due, row, price, page);
  if (!decision) {
    enqueueSnackbar(`Lot size not found for ${row.instrument}`, { variant: 'error', brokerId });
    return;
  }
  const isRepeat = hasFailed(cache, level);
  const logContext = {
    isRepeat,
    exitId: generateId(),
    strikePrice: row.strikePrice,
    orderQty: decision.quantity,
    qty: fraction,
    qtyType: action,
    Ltp: price,
    predefinedValue: Math.abs(setting(settings, kind === 'sl' ? 'predefined_sl' : 'predefined_target') ?? 0),
    message: `User Action ${WORDS[kind]} Triggered`,
    executedAt: now(),
    queryData: record,
  };
  // The records change first: the next tick must not find the level that has been reached.
  const armed = spend(kind, decision, row, cache);
  // What a move opens is not repeated with its exit.
  const orders = isRepeat ? decision.orders.filter(({ isExit }) => isExit) : decision.orders;
  const placed = placeOrders(orders, row, logContext, page);
  if (!isRepeat)
    enqueueSnackbar(`${WORDS[kind]} triggered for ${row.tradingSymbol}`, { variant: 'success', brokerId });
  if (action === 'A') return;
  const { tradingSymbol, netQuantity } = row;
  const { quantity } = decision;
  const isPart = quantity < Math.abs(netQuantity);
  const { exitId } = logContext;
  void isSpentBy(placed, { cache, primary, level, tradingSymbol, isPart, quantity, exitId, ...armed });
};

/**
 * Writes the records as they are after the exit, and answers how the level comes back should that fail. Until the whole
 * position is closed only this page forgets it: the exit could fail behind a reload, which repeats nothing else of it.
 */
const spend = (
  kind: SlTargetKind,
  { records }: LevelDecision,
  { instrumentId }: PositionsStoryRow,
  cache: QueryClient,
): Pick<TriedLevel, 'armAgain' | 'forget' | 'isArmed'> => {
  const changes = Object.keys(records) as SlTargetKind[];
  const before = changes.map((changed) => readSlTarget(cache, changed, instrumentId));
  const isWhole = changes.length > 1;
  const write = isWhole ? writeSlTargetForNow : writeSlTarget;
  // Storage may not know yet where a stop loss has trailed to.
  if (isWhole)
    writeSlTarget(cache, kind, instrumentId, { ...readSlTarget(cache, kind, instrumentId), qty: '1 E' });
  for (const changed of changes) write(cache, changed, instrumentId, records[changed]!);
  /** Unless the trader has changed it meanwhile. */
  const writeAfterwards = (recordAt: (place: number) => SlTargetRecord | undefined) => {
    for (const [place, changed] of changes.entries()) {
      const record = recordAt(place);
      if (record && isEqual(readSlTarget(cache, changed, instrumentId), records[changed]))
        writeSlTarget(cache, changed, instrumentId, record);
    }
  };
  return {
    armAgain: () => writeAfterwards((place) => before[place]),
    forget: () => writeAfterwards((place) => records[changes[place]!]),
    isArmed: () => isValidValue(readSlTarget(cache, kind, instrumentId)?.value),
  };
};

const placeOrders = (
  orders: RuleOrder[],
  row: PositionsStoryRow,
  logContext: LogContext,
  page: TickPage,
): Promise<unknown> => {
  const { derivativeType } = row;
  const legs = orders.map(({ side, quantity, ...option }) => ({
    ...option,
    derivativeType,
    action: side,
    netQuantity: quantity,
  }));
  // The move of a bought position is no roll: its sell is the exit, which waits for nothing.
  if (legs.length > 1 && row.netQuantity < 0)
    return page.placeLegs({ orders: legs, logContext, isRoll: true, isLevel: true });
  return Promise.all(legs.map((leg) => placeAlone(page, leg, logContext))).then(([exit]) => exit);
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
