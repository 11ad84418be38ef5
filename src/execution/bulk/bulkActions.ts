import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import {
  type BrokerAccount,
  findNearestMultiple,
  getInstrumentDetails,
  indexContractExpirationsKey,
  type PositionsStoryRow,
  positionsStoryKey,
  type Side,
  type TradingSymbol,
  takesPart,
} from '../../model';
import { decisionsMade } from '../flows/decisions';
import { runLegs, type SetTimestamp } from '../flows/runExecutors';
import { unrealizedMtmKey } from '../keys';
import { createOrderPromises } from '../placement/createOrderPromises';
import { isStuckOnPaper, netQuantity } from '../placement/decide/orderLimits';
import { takeSnapshot } from '../placement/decide/snapshot';
import { listenForEntries, tellOfExit } from '../placement/underway/orderNews';
import { callOffEntries, queuedEntries } from '../placement/underway/ordersOnTheirWay';
import type { FlowResult, OrderTicket } from '../records';
import { copiedSymbol } from '../ticket';
import { afterExits } from './afterExits';
import { exitCopies } from './exitCopies';
import { exitWhatComes, rowsToCome } from './exitWhatComes';
import { exitWhatStays } from './exitWhatStays';
import { nameCalledOff, nameNotExited } from './nameNotExited';
import {
  type ActionSize,
  type Lots,
  openPositions,
  ordersFor,
  ordersToMatch,
  type Position,
  type PositionFilters,
  type PositionOrder,
  passesFilters,
  positionOf,
  restrictedPositions,
  selectedPositions,
} from './positionActions';

interface BulkAction extends Pick<OrderTicket, 'logContext' | 'exitId'> {
  cache: QueryClient;
  setTimestamp: SetTimestamp;
  /** The account whose positions are acted on. */
  account: BrokerAccount;
  /** Act on that account alone; otherwise every copying account follows. */
  isSingleOrder?: boolean;
  /** Leave out the positions that the screen hides. */
  filters?: PositionFilters;
}

interface SizedAction extends BulkAction, ActionSize {}

/** Without expired paper positions whose orders would only fail. */
const tradable = <Row extends Position>(cache: QueryClient, rows: readonly Row[]): Row[] => {
  const market = takeSnapshot(cache);
  return rows.filter((row) => !isStuckOnPaper(market, row.tradingSymbol));
};

const storyOf = ({ cache, account }: BulkAction): PositionsStoryRow[] => {
  const story = cache.getQueryData(positionsStoryKey(account.id));
  if (!story) throw new Error(`The positions of account ${account.id} are not loaded.`);
  return tradable(cache, story.data);
};

/** Whether an exit is for all that is open. Then it stands in for the exits that are closing it already. */
const isWhole = ({ isPercentage, quantity }: ActionSize): boolean => isPercentage && quantity === 1;

const lotsOf = (cache: QueryClient): Lots => {
  const contracts = cache.getQueryData(indexContractExpirationsKey);
  return {
    sizeOf: (row) => getInstrumentDetails(contracts, row.instrument, row.expiry).LotSize,
    round: (quantity, lotSize) => findNearestMultiple(cache, quantity, lotSize),
  };
};

const placeOrders = (
  orders: PositionOrder[],
  { cache, setTimestamp, account, isSingleOrder, logContext, exitId }: BulkAction,
  isExitSecondary = false,
): Promise<FlowResult> => {
  const executorsFor = (side: PositionOrder['orderSide']) =>
    orders
      .filter(({ orderSide }) => orderSide === side)
      .map(({ row, orderSide, quantity }) =>
        createOrderPromises({
          queryClient: cache,
          positionBroker: account,
          // The feed's id is the one that has a price.
          ...(row.marketFeedId
            ? { instrumentID: row.marketFeedId }
            : { instrumentID: row.instrumentId || 0, instrumentBroker: account.brokerName }),
          orderQuantity: quantity,
          orderSide,
          tradingSymbol: row.tradingSymbol,
          logContext,
          exitId,
          isSingleOrder,
          isExitSecondary,
          // A safe exit is sized from a reading of its own.
          isExit: !isExitSecondary && row.netQuantity > 0 === (orderSide === 'SELL'),
          returnExecutors: true,
        }),
      );
  return runLegs({ buys: executorsFor('BUY'), sells: executorsFor('SELL'), cache, setTimestamp });
};

/** Exits or enlarges these positions. One that is too small for an order leaves the action incomplete. */
const tradePositions = async (
  kind: 'exit' | 'add',
  positions: PositionsStoryRow[],
  action: SizedAction & Pick<ExitAll, 'isExitSecondary'>,
): Promise<FlowResult> => {
  const orders = ordersFor(kind, positions, action, lotsOf(action.cache));
  const logContext = { ...action.logContext, positions };
  const result = await placeOrders(orders, { ...action, logContext }, action.isExitSecondary);
  return result === 'successful' && orders.length < positions.length ? 'incomplete' : result;
};

/** Says that an action has failed; single orders have reported their own failures. */
const report = (text: string, failure: unknown): void => {
  console.error(text, failure);
  enqueueSnackbar(text, { variant: 'error' });
};

/**
 * A stop order may have closed a position without its fill being heard yet. After an exit of everything that fill must
 * not open the position anew at another strike.
 */
const tellOfClosed = (action: BulkAction): void => {
  const { cache, account, filters } = action;
  const closed = storyOf(action).filter((row) => row.netQuantity === 0);
  for (const row of closed)
    if (!filters || passesFilters(row, filters)) tellOfExit(cache, account.id, row.tradingSymbol);
};

/**
 * Keeps orders from before an exit of everything from opening anything, on any account that takes the exit. An order
 * that only closes a family account's position goes on if the primary holds none of the option, because no exit comes
 * there. Resolves when the copies are exited that have left before the primary's own order; nothing where there are
 * none.
 */
const callOffWaiting = (action: BulkAction): Promise<FlowResult> | undefined => {
  const { cache, account, isSingleOrder, filters, setTimestamp, logContext, exitId } = action;
  const market = takeSnapshot(cache);
  const exited = storyOf(action).filter((row) => row.netQuantity !== 0);
  const isMeant = (tradingSymbol: string) =>
    !filters || passesFilters(positionOf(tradingSymbol, -1), filters);
  const others = market.accounts.filter((other) => takesPart(other) && other.id !== account.id);
  const takers = (isSingleOrder ? [account] : [account, ...others]).map((taker) => ({
    taker,
    calledOff: new Set<TradingSymbol>(),
  }));
  const callOffAt = ({ taker, calledOff }: (typeof takers)[number]) => {
    const exitedThere = new Set(exited.map((row) => copiedSymbol(row, taker, market)));
    const isAlone = (tradingSymbol: string, side: Side) => {
      if (taker.id === account.id || exitedThere.has(tradingSymbol)) return false;
      const closable = netQuantity(market, taker.id, tradingSymbol) * (side === 'BUY' ? -1 : 1);
      return closable > 0 && market.onItsWay(taker.id, tradingSymbol, side) <= closable;
    };
    for (const option of callOffEntries(cache, taker.id, isMeant, isAlone)) calledOff.add(option);
  };
  const queued = queuedEntries(cache, account.id).filter(({ tradingSymbol }) => isMeant(tradingSymbol));
  takers.forEach(callOffAt);
  // An order that a key or a rule has just begun is not counted yet, and may leave in the moment when it is.
  const stopListening = listenForEntries(cache, (accountId, tradingSymbol, order) => {
    const place = takers.find(({ taker }) => taker.id === accountId);
    if (!place) return;
    callOffAt(place);
    if (order.isCalledOff()) place.calledOff.add(tradingSymbol);
  });
  void decisionsMade(cache).then(() => {
    stopListening();
    takers.forEach(callOffAt);
    for (const { taker, calledOff } of takers) nameCalledOff(taker, [...calledOff]);
  });
  if (isSingleOrder || market.isPaperMode) return undefined;
  const coming = rowsToCome(cache, account.id, 'entries');
  const calledOff = queued.filter(
    ({ tradingSymbol }) => ![...exited, ...coming].some((row) => row.tradingSymbol === tradingSymbol),
  );
  return exitCopies({ cache, setTimestamp, logContext, exitId, primary: account, family: others, calledOff });
};

interface ExitAll extends SizedAction {
  /** "CE" or "PE": only the sold positions of that type. */
  actionFilter?: string;
  /** "B", "S", "L" or an underlying; decides alone when given. */
  onlyBuySell?: string;
  isExitSecondary?: boolean;
}

/**
 * Exits everything that the filters leave: the open positions at once, and what orders on their way are opening when
 * they have filled. Resolves with the first of the two.
 */
export const exitAllPositions = async (action: ExitAll): Promise<FlowResult | undefined> => {
  const { cache, account, onlyBuySell, actionFilter, filters, isExitSecondary } = action;
  const lots = lotsOf(cache);
  const mtmOf = (row: Position) => cache.getQueryData(unrealizedMtmKey(row.tradingSymbol, account.id));
  const chosen = <Row extends Position>(all: readonly Row[]): Row[] => {
    const rows = tradable(cache, all);
    return onlyBuySell
      ? restrictedPositions(rows, onlyBuySell, mtmOf)
      : openPositions(rows, actionFilter, filters);
  };
  try {
    const isOfAll = !onlyBuySell && (actionFilter ?? 'ALL') === 'ALL';
    const isOfWhole = isWhole(action);
    const left = afterExits(cache, account.id);
    const choose = <Row extends Position>(rows: readonly Row[]): Row[] =>
      isOfWhole ? chosen(rows) : chosen(rows).map(left);
    const copies = isOfAll && isOfWhole ? callOffWaiting(action) : undefined;
    const positions = choose(storyOf(action));
    const exit = positions.length > 0 ? tradePositions('exit', positions, action) : undefined;
    // A safe exit is sized from a reading of its own.
    const served = ordersFor('exit', positions, action, lots);
    const whole = { ...action, lots, choose };
    if (!isOfWhole) exitWhatStays({ ...whole, served }, positions);
    const later = isExitSecondary ? undefined : exitWhatComes({ ...whole, served });
    if (!action.isSingleOrder && isOfWhole) {
      if (isOfAll) tellOfClosed(action);
      void decisionsMade(cache).then(() =>
        nameNotExited(cache, account, choose, positions, (until) =>
          exitWhatComes({ ...whole, served: [], until }),
        ),
      );
    }
    const result = (await exit) ?? (await later) ?? (await copies);
    if (!result) enqueueSnackbar('No positions to exit', { variant: 'warning' });
    return result;
  } catch (failure) {
    report('Exit all positions failed.', failure);
    return 'refused';
  }
};

export const addAll = async (
  action: SizedAction & Pick<ExitAll, 'actionFilter'>,
): Promise<FlowResult | undefined> => {
  const { actionFilter, filters } = action;
  try {
    const positions = openPositions(storyOf(action), actionFilter, filters);
    if (positions.length === 0) {
      enqueueSnackbar('No positions to add', { variant: 'warning' });
      return undefined;
    }
    return await tradePositions('add', positions.map(afterExits(action.cache, action.account.id)), action);
  } catch (failure) {
    report('Add positions failed.', failure);
    return 'refused';
  }
};

interface Batch extends SizedAction {
  action: 'exit' | 'add';
  /** All positions when none is named. */
  tradingSymbols?: readonly string[];
}

export const runBatch = async (batch: Batch): Promise<'successful' | 'failed' | 'noop'> => {
  const { action, cache, filters, tradingSymbols } = batch;
  try {
    const positions = selectedPositions(openPositions(storyOf(batch), 'ALL', filters), tradingSymbols);
    if (positions.length === 0) {
      enqueueSnackbar(`No positions to ${action}`, { variant: 'warning' });
      return 'noop';
    }
    const isWholeExit = action === 'exit' && isWhole(batch);
    const left = isWholeExit ? positions : positions.map(afterExits(cache, batch.account.id));
    await placeOrders(ordersFor(action, left, batch, lotsOf(cache)), batch);
    return 'successful';
  } catch (failure) {
    report(action === 'exit' ? 'Exit positions failed.' : 'Add positions failed.', failure);
    return 'failed';
  }
};

interface Match extends BulkAction {
  filters: PositionFilters;
  targetQty: number;
  /** All positions when none is named. */
  tradingSymbols?: readonly string[];
}

/** Brings every position to the same size, in its own direction. */
export const matchPositions = async (match: Match): Promise<void> => {
  const { cache, filters, targetQty, tradingSymbols } = match;
  try {
    const story = storyOf(match);
    if (story.length === 0) return void enqueueSnackbar('No positions found', { variant: 'warning' });
    const positions = openPositions(story, 'ALL', filters);
    if (positions.length === 0) return void enqueueSnackbar('No positions to match', { variant: 'info' });

    const chosen = selectedPositions(positions, tradingSymbols);
    const left = chosen.map(afterExits(cache, match.account.id, true));
    const orders = ordersToMatch(left, targetQty, lotsOf(cache));
    if (orders.length === 0) return;
    if ((await placeOrders(orders, match)) !== 'successful') return;
    enqueueSnackbar('Match orders placed successfully', { variant: 'success' });
  } catch (failure) {
    report('Matching positions failed.', failure);
  }
};
