import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { noteExit, sizeAfterExits } from '../../execution';
import { useCustomBuy, useCustomSell, useExitMultiplePositions } from '../../execution/page';
import type { LogContext } from '../../gateway';
import { findNearestMultiple, now, positionsStoryKey, type TradingSymbol } from '../../model';
import { getExchangeId, useInstrumentStoreContext } from '../../model/page';
import { isExitTriggredKey } from '../keys';
import type { PositionActions } from '../records';
import { optionOf, type ShiftDirection, shiftLegs } from './positionLegs';
import { useContractDetails } from './useContractDetails';

type Side = 'BUY' | 'SELL';

const closingSide = { Sold: 'BUY', Bought: 'SELL' } as const;

export interface PositionShift {
  position: PositionActions;
  direction: ShiftDirection;
  /** Empty or absent where no strike lies there. */
  target?: TradingSymbol;
  /** In units. More than the position has is as much as it has. */
  quantity: number;
  logContext: LogContext;
}

/** The orders that the positions grids send. */
export const usePositionOrders = () => {
  const cache = useQueryClient();
  const { thirdPartyBroker, primaryBroker } = useInstrumentStoreContext();
  const contractOf = useContractDetails();
  const { mutateAsync: buy, isPending: isBuying } = useCustomBuy('position');
  const { mutateAsync: sell, isPending: isSelling } = useCustomSell('position');
  const { mutateAsync: placeLegs } = useExitMultiplePositions();

  /** Whether an exit of all positions forbids any other action now; then a notice says so. */
  const refuseWhileExiting = (): boolean => {
    if (!cache.getQueryData(isExitTriggredKey)) return false;
    enqueueSnackbar('Cannot execute action while exit is triggered', { variant: 'error' });
    return true;
  };

  /** Nothing, and a notice, for a contract whose lot size is not known. */
  const toWholeLots = (tradingSymbol: TradingSymbol, quantity: number): number | undefined => {
    const { LotSize } = contractOf(tradingSymbol);
    if (LotSize) return findNearestMultiple(cache, quantity, LotSize);
    enqueueSnackbar(`Lot size not found for ${optionOf(tradingSymbol).underlying}`, { variant: 'error' });
    return undefined;
  };

  const heldBy = (tradingSymbol: TradingSymbol) =>
    cache
      .getQueryData(positionsStoryKey(primaryBroker.id))
      ?.data.find((row) => row.tradingSymbol === tradingSymbol);

  /** Has the rules wait with a position that the order makes smaller: their own exit would turn it round. */
  const noteOrder = (
    side: Side,
    tradingSymbol: TradingSymbol,
    quantity: number,
    answer: Promise<unknown>,
  ) => {
    const row = heldBy(tradingSymbol);
    if (row && (side === 'BUY' ? row.netQuantity < 0 : row.netQuantity > 0)) {
      noteExit(cache, primaryBroker.id, row, quantity, answer);
    }
  };

  /** As much of a position as it has, less what an order under way takes; nothing, and a notice, when that is all. */
  const upToPosition = ({ tradingSymbol, netQuantity }: PositionActions, wanted: number) => {
    const row = heldBy(tradingSymbol);
    const rest = row && sizeAfterExits(cache, primaryBroker.id, row);
    if (rest !== 0) return Math.min(wanted, netQuantity, rest ?? netQuantity);
    enqueueSnackbar(`${tradingSymbol} is being closed already`, { variant: 'info' });
    return undefined;
  };

  const trade = (
    side: Side,
    tradingSymbol: TradingSymbol,
    wanted: number,
    message: string,
    isHedge = false,
  ): void => {
    const quantity = toWholeLots(tradingSymbol, wanted);
    if (!quantity) return;
    const { type, strike: strikePrice } = optionOf(tradingSymbol);
    const logContext = { strikePrice, message, qty: quantity, executedAt: now() };
    const option = { strikePrice, type, tradingSymbol, logContext };
    const answer =
      side === 'BUY'
        ? buy({ ...option, exitQty: quantity })
        : sell({ ...option, orderQuantity: quantity, isHedge });
    noteOrder(side, tradingSymbol, quantity, answer);
  };

  /** Closes a position, or a part of it. */
  const exit = (position: PositionActions, wanted: number): void => {
    const { tableType, tradingSymbol } = position;
    const quantity = upToPosition(position, wanted);
    if (quantity === undefined) return;
    trade(closingSide[tableType], tradingSymbol, quantity, `User Action Position Exit ${tableType}`);
  };

  /** Moves a position, or a part of it, to another strike. */
  const shift = async ({ position, direction, target, ...wanted }: PositionShift): Promise<void> => {
    const executedAt = now();
    const { tableType, tradingSymbol } = position;
    const isListed = target && (await getExchangeId(target, thirdPartyBroker));
    const open = upToPosition(position, wanted.quantity);
    const quantity = open !== undefined && toWholeLots(tradingSymbol, open);
    if (!quantity) return;
    // With one leg alone the position would be closed, or doubled.
    if (!isListed) {
      enqueueSnackbar(`Move ${direction} strike not available`, { variant: 'warning' });
      return;
    }
    const orders = shiftLegs(tableType, tradingSymbol, target, quantity);
    const fromStrikePrice = optionOf(tradingSymbol).strike;
    const [{ strikePrice }] = orders;
    const logContext = { ...wanted.logContext, fromStrikePrice, strikePrice, executedAt };
    noteOrder(closingSide[tableType], tradingSymbol, quantity, placeLegs({ orders, logContext }));
  };

  return {
    trade,
    exit,
    shift,
    isTrading: isBuying || isSelling,
    refuseWhileExiting,
  };
};
