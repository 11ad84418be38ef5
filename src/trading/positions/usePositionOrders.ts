import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useCustomBuy, useCustomSell, useExitMultiplePositions } from '../../execution/page';
import type { LogContext } from '../../gateway';
import { findNearestMultiple, now, type TradingSymbol } from '../../model';
import { getExchangeId, useInstrumentStoreContext } from '../../model/page';
import { isExitTriggredKey } from '../keys';
import type { PositionActions } from '../records';
import { optionOf, type ShiftDirection, shiftLegs } from './positionLegs';
import { useContractDetails } from './useContractDetails';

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
  const { thirdPartyBroker } = useInstrumentStoreContext();
  const contractOf = useContractDetails();
  const { mutate: buy, isPending: isBuying } = useCustomBuy('position');
  const { mutate: sell, isPending: isSelling } = useCustomSell('position');
  const { mutate: placeLegs } = useExitMultiplePositions();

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

  const trade = (
    side: 'BUY' | 'SELL',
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
    if (side === 'BUY') buy({ ...option, exitQty: quantity });
    else sell({ ...option, orderQuantity: quantity, isHedge });
  };

  /** Moves a position, or a part of it, to another strike. */
  const shift = async ({ position, direction, target, ...wanted }: PositionShift): Promise<void> => {
    const executedAt = now();
    const { tableType, tradingSymbol, netQuantity } = position;
    const quantity = toWholeLots(tradingSymbol, Math.min(wanted.quantity, netQuantity));
    if (!quantity) return;
    // With one leg alone the position would be closed, or doubled.
    if (!target || !(await getExchangeId(target, thirdPartyBroker))) {
      enqueueSnackbar(`Move ${direction} strike not available`, { variant: 'warning' });
      return;
    }
    const orders = shiftLegs(tableType, tradingSymbol, target, quantity);
    const fromStrikePrice = optionOf(tradingSymbol).strike;
    const [{ strikePrice }] = orders;
    placeLegs({ orders, logContext: { ...wanted.logContext, fromStrikePrice, strikePrice, executedAt } });
  };

  return {
    trade,
    shift,
    isTrading: isBuying || isSelling,
    refuseWhileExiting,
  };
};
