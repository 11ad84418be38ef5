import type { QueryClient } from '@tanstack/react-query';
import { closeSnackbar, enqueueSnackbar } from 'notistack';
import { type ActingLevel, isActing } from '../../execution/page';
import { closingSide, openedLater, sideOrdersOf } from '../../execution/underway';
import { quoteKey, readQuoteOfToday } from '../../marketdata';
import {
  accountLabel,
  isValidValue,
  now,
  type PositionsStoryRow,
  pause,
  primaryBrokerKey,
  setting,
  userSettingsKey,
} from '../../model';
import type { SlTargetRecord } from '../../orderupdates';
import {
  blankSlTarget,
  isClosed,
  mayBeTurned,
  moveStopLoss,
  readSlTarget,
  removeSlTargets,
  type SlTargetKind,
  writeSlTarget,
} from '../../orderupdates/page';
import { areExitsAnswered } from '../closedBook';
import { exitByStoredLevel, type PositionLevel } from '../decidedLevels';
import { sizesFor, storyOf } from '../engines/heldPositions';
import { takesOrders } from '../engines/steps/legsNotHeld';
import { readQtyCode } from '../quantityCode';
import { areStopsAtBroker } from '../stopOrders/areStopsAtBroker';
import { isHalfDone, missedByBroker, noteStopNotPassed } from '../stopOrders/passedStops';
import { placeForLevel } from './placeForLevel';
import {
  decideLevel,
  LEVEL_WORDS,
  type LevelDecision,
  levelName,
  reachedLevel,
  rearmedRecord,
  trailStopLoss,
} from './positionRules';
import type { TickPage } from './tickPage';
import { withoutLeaving } from './withoutLeaving';

const LOOK_AGAIN_MS = 1000;

/** Tests a new price against the stop loss and the target of its position, and lets the stop loss trail. */
export const followPosition = (row: PositionsStoryRow, price: number, page: TickPage): void => {
  const { cache } = page;
  const id = row.instrumentId;
  const sl = readSlTarget(cache, 'sl', id);
  const target = readSlTarget(cache, 'target', id);
  if (!isValidValue(sl?.value) && !isValidValue(target?.value)) return;
  const isLeftAlone = (kind: SlTargetKind) => isActing(cache, levelName(kind, row));
  if (row.netQuantity === 0) {
    // A paper position looks closed before the account service has taken its exit. An acting level ends by itself.
    const isOver = areExitsAnswered(cache, page.primary.id) && isClosed(cache, page.primary.id, row);
    if (!LEVEL_KINDS.some(isLeftAlone) && isOver) removeSlTargets(cache, id);
    return;
  }
  // Building the level's name is slow, and most prices reach no level.
  let reached = isHalfDone(cache, page.primary, row, sl) ? 'sl' : reachedLevel(row, { sl, target }, price);
  if (reached === 'sl' && isLeftAlone('sl')) reached = reachedLevel(row, { target }, price);
  if (reached === 'target' && isLeftAlone('target')) reached = undefined;
  if (reached !== 'sl') noteStopNotPassed(sl);
  if (reached && !mayBeTurned(cache, page.primary.id, row)) {
    const record = (reached === 'sl' ? sl : target) ?? {};
    const { fraction, action } = readQtyCode(record.qty);
    // The exit of the level before may still be owed: a fraction such as "1/2" is one of what that exit leaves.
    const isShareOfRest = record.armedAfter !== undefined && fraction.includes('/');
    const isLeftAtFamily = isShareOfRest && record.leaves && setting(page.settings, 'disable_primary');
    const shared = isLeftAtFamily
      ? { ...row, netQuantity: Math.sign(row.netQuantity) * record.leaves! }
      : row;
    const rest = withoutLeaving(page, shared, action === 'E' && !isShareOfRest);
    if (rest) exitFunction(reached, record, rest, price, page);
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
  const { cache, settings, primary } = page;
  const { fraction, action } = readQtyCode(record.qty);
  const isAtBroker = kind === 'sl' && action !== 'A' && areStopsAtBroker(settings, primary);
  const due = isAtBroker ? missedByBroker(cache, primary, row, record) : record;
  if (!due) return;

  const brokerId = accountLabel(primary);
  const sizes = sizesFor(page, row);
  if (!sizes) {
    enqueueSnackbar(`Lot size not found for ${row.instrument}`, { variant: 'error', brokerId });
    return;
  }
  const decision = decideLevel(kind, due.qty, row, price, settings, sizes);
  const logContext = {
    strikePrice: row.strikePrice,
    orderQty: decision.quantity,
    qty: fraction,
    qtyType: action,
    Ltp: price,
    predefinedValue: Math.abs(setting(settings, kind === 'sl' ? 'predefined_sl' : 'predefined_target') ?? 0),
    message: `User Action ${LEVEL_WORDS[kind]} Triggered`,
    executedAt: now(),
    queryData: record,
  };
  const name = levelName(kind, row);
  const place = (exitId?: string): Promise<unknown> =>
    placeForLevel(page, name, row, decision.orders, { exitId, logContext });
  const level = positionLevel(cache, kind, row, price, decision);
  if (action === 'A') {
    // The next tick must not find the level that has been reached. Adding closes nothing, so the quantity is 0.
    rearm(cache, { ...level, quantity: 0 });
    void place();
  } else {
    void exitByStoredLevel(cache, { name, level }, actingPositionLevel(cache, level), place);
    storeTrailed(cache, level);
  }
  enqueueSnackbar(`${LEVEL_WORDS[kind]} triggered for ${row.tradingSymbol}`, {
    variant: 'success',
    brokerId,
  });
};

const LEVEL_KINDS = ['sl', 'target'] as const;

const positionLevel = (
  cache: QueryClient,
  kind: SlTargetKind,
  row: PositionsStoryRow,
  price: number,
  { records, quantity }: LevelDecision,
): PositionLevel => {
  const { instrumentId, netQuantity } = row;
  const before = Object.fromEntries(
    LEVEL_KINDS.map((each) => [each, readSlTarget(cache, each, instrumentId)]),
  );
  const isWhole = Object.keys(records).length > 1;
  const stands = { decidedAt: now(), opened: openedToday(row), entering: entriesOf(cache, row).inFlight() };
  return { at: 'position', kind, instrumentId, netQuantity, quantity, price, isWhole, before, ...stands };
};

/** Storage may lack the last steps: the next page would take an older level for one that the trader has moved. */
const storeTrailed = (cache: QueryClient, { instrumentId, before: { sl } }: PositionLevel): void => {
  if (sl?.trailing) writeSlTarget(cache, 'sl', instrumentId, sl);
};

/** Whether both records stand at the same price and close the same quantity. The trader may have changed either. */
const isSameLevel = (one: SlTargetRecord | undefined, other: SlTargetRecord | undefined): boolean => {
  const termsOf = (record: SlTargetRecord | undefined) => [Number(record?.value), readQtyCode(record?.qty)];
  return JSON.stringify(termsOf(one)) === JSON.stringify(termsOf(other));
};

/** The level that the settings give what stays open of the position, measured from the price of the hit. */
const nextRecord = (cache: QueryClient, level: PositionLevel): SlTargetRecord => {
  const settings = cache.getQueryData(userSettingsKey) ?? {};
  const leaves = Math.abs(level.netQuantity) - level.quantity;
  return { ...rearmedRecord(level.kind, level, level.price, settings), armedAfter: level.decidedAt, leaves };
};

const rearm = (cache: QueryClient, level: PositionLevel): void =>
  writeSlTarget(cache, level.kind, level.instrumentId, nextRecord(cache, level));

/** The level's position, if it is still open or has been opened again in the same direction. */
const openRowOf = (cache: QueryClient, { instrumentId, netQuantity }: PositionLevel) =>
  storyOf(cache, cache.getQueryData(primaryBrokerKey)?.id ?? 0)?.find(
    (row) => row.instrumentId === instrumentId && row.netQuantity * netQuantity > 0,
  );

const openedToday = ({ netQuantity, closedBuyQuantity, closedSellQuantity }: PositionsStoryRow): number =>
  netQuantity > 0 ? closedBuyQuantity : closedSellQuantity;

const entriesOf = (cache: QueryClient, { tradingSymbol, netQuantity }: PositionsStoryRow) => {
  const accountId = cache.getQueryData(primaryBrokerKey)?.id ?? 0;
  return sideOrdersOf(cache, accountId, tradingSymbol, netQuantity > 0 ? 'BUY' : 'SELL');
};

/** Whether an order that was on its way when the level acted has enlarged the position. Later orders do not count. */
const hasGrown = (cache: QueryClient, { decidedAt, ...before }: PositionLevel, row: PositionsStoryRow) => {
  const { tradingSymbol, netQuantity } = row;
  const accountId = cache.getQueryData(primaryBrokerKey)?.id ?? 0;
  const option = { accountId, tradingSymbol, side: closingSide(row) };
  const since = performance.now() - (now() - decidedAt);
  return Math.abs(netQuantity) > openedLater(cache, option, { ...before, since });
};

/** Whether the level's position is open and has no stop loss. */
const isUnguarded = (cache: QueryClient, level: PositionLevel): boolean =>
  openRowOf(cache, level) !== undefined &&
  !isValidValue(readSlTarget(cache, 'sl', level.instrumentId)?.value);

const warnWhile = async (isTrue: () => boolean, notice: string, brokerId?: string): Promise<void> => {
  const key = enqueueSnackbar(notice, { variant: 'warning', persist: true, brokerId });
  while (isTrue()) await pause(LOOK_AGAIN_MS);
  closeSnackbar(key);
};

/** Ends both levels. What the trader has opened meanwhile gets the levels that the settings give a new position. */
const endLevels = (cache: QueryClient, level: PositionLevel, newer: PositionsStoryRow | undefined): void => {
  const { instrumentId, before, kind } = level;
  for (const each of LEVEL_KINDS)
    if (isSameLevel(readSlTarget(cache, each, instrumentId), before[each]))
      writeSlTarget(cache, each, instrumentId, { ...blankSlTarget, isManual: newer === undefined });
  const settings = cache.getQueryData(userSettingsKey);
  if (!newer || kind !== 'sl' || setting(settings, 'predefined_sl') || !isUnguarded(cache, level)) return;
  const notice = `${newer.tradingSymbol} has been opened anew while its stop loss was closing it, and has no stop loss now.`;
  void warnWhile(() => isUnguarded(cache, level), notice);
};

/** Warns where the primary takes no orders: its position outlives the stop loss that has closed the family's. */
const nameUnguarded = (cache: QueryClient, level: PositionLevel): void => {
  const isTrue = () => !takesOrders(cache) && isUnguarded(cache, level);
  const row = openRowOf(cache, level);
  const primary = cache.getQueryData(primaryBrokerKey);
  if (!row || !primary || !isTrue()) return;
  const brokerId = accountLabel(primary);
  const notice = `${brokerId} takes no orders and still holds ${row.tradingSymbol}, which has no stop loss now.`;
  void warnWhile(isTrue, notice, brokerId);
};

export const actingPositionLevel = (cache: QueryClient, level: PositionLevel): ActingLevel => {
  const { kind, instrumentId, netQuantity, isWhole, before, decidedAt } = level;
  const isStanding = () => isSameLevel(readSlTarget(cache, kind, instrumentId), before[kind]);
  /** Whether the next level stands, moved or not. If the trader removes it, he takes this exit back as well. */
  const isReplaced = () => (readSlTarget(cache, kind, instrumentId)?.armedAfter ?? 0) >= decidedAt;
  const isWanted = () => isStanding() || isReplaced();
  const whenOwed = (isResumed: boolean) => {
    // After a reload the price may long have passed a level that is measured from the price of the hit.
    const isDue = !isResumed && !isWhole && isStanding();
    if (isDue && isValidValue(nextRecord(cache, level).value)) rearm(cache, level);
    return isReplaced();
  };
  const isTargetReached = () => {
    const price = readQuoteOfToday(cache, instrumentId);
    return (
      price !== undefined && reachedLevel({ netQuantity }, { target: before.target }, price) === 'target'
    );
  };
  const settle = async (isPaid: Promise<boolean>): Promise<void> => {
    if (!(await isPaid)) return;
    // Where the primary takes no orders its position stays open, whatever the family has closed.
    const row = takesOrders(cache) ? openRowOf(cache, level) : undefined;
    // If the settings gave no next level at the hit but give one by now, it is measured from the present price.
    const price = cache.getQueryData(quoteKey(instrumentId)) || level.price;
    if (!isWhole && isStanding()) rearm(cache, { ...level, price });
    // If a late fill has made the position larger, the levels stay, and close the rest at the next look.
    if (isWhole && !(row && hasGrown(cache, level, row))) endLevels(cache, level, row);
    if (isWhole) nameUnguarded(cache, level);
  };
  return { isWanted, isReached: kind === 'target' ? isTargetReached : undefined, whenOwed, settle };
};

const updateTrailingStopLoss = (
  row: PositionsStoryRow,
  price: number,
  { cache, settings }: TickPage,
): void => {
  const record = readSlTarget(cache, 'sl', row.instrumentId);
  const next = record && trailStopLoss(record, row, price, settings);
  if (next && !isActing(cache, levelName('sl', row))) moveStopLoss(cache, row.instrumentId, next);
};
