import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { limitRefusal, useCustomBuy, useCustomSell, useExitMultiplePositions } from '../../execution/page';
import { refuseIfLeaving } from '../../execution/underway';
import type { LogContext } from '../../gateway';
import { findNearestMultiple, now, readSymbol, type TradingSymbol } from '../../model';
import { getExchangeId, useInstrumentStoreContext } from '../../model/page';
import { isExitTriggredKey } from '../../rules';
import { isRefusedQuantity } from '../quantity/isRefusedQuantity';
import type { PositionActions } from '../records';
import type { Press, PressedOrder } from './decidePress';
import { type ShiftDirection, shiftLegs } from './positionLegs';
import { useContractDetails } from './useContractDetails';
import { type Decision, usePressDecision } from './usePressDecision';

export const closingSide = { Sold: 'BUY', Bought: 'SELL' } as const;

interface PositionShift {
  position: PositionActions;
  direction: ShiftDirection;
  /** Empty or absent if there is no strike in that direction. */
  target?: TradingSymbol;
  /** In units. More than the position has counts as all of it. */
  quantity: number;
  logContext: LogContext;
}

/** The orders that the positions grids send. */
export const usePositionOrders = () => {
  const cache = useQueryClient();
  const { thirdPartyBroker, primaryBroker, positionBroker } = useInstrumentStoreContext();
  const contractOf = useContractDetails();
  const decide = usePressDecision();
  const { mutateAsync: buy, isPending: isBuying } = useCustomBuy('position');
  const { mutateAsync: sell, isPending: isSelling } = useCustomSell('position');
  const { mutateAsync: placeLegs } = useExitMultiplePositions();

  const isRefused = (reason: string | undefined): boolean => {
    if (reason) enqueueSnackbar(`Cannot execute action while ${reason}`, { variant: 'error' });
    return reason !== undefined;
  };
  const whyExiting = () => (cache.getQueryData(isExitTriggredKey) ? 'exit is triggered' : undefined);

  /** Rounds an order to whole lots. Answers nothing, with a notice, when the quantity is 0 or the lot size unknown. */
  const toWholeLots = ({ tradingSymbol, units }: PressedOrder): number | undefined => {
    if (isRefusedQuantity(units)) return undefined;
    const { LotSize } = contractOf(tradingSymbol);
    if (LotSize) return findNearestMultiple(cache, units, LotSize);
    enqueueSnackbar(`Lot size not found for ${readSymbol(tradingSymbol).underlying}`, { variant: 'error' });
    return undefined;
  };

  const send = ({ order, refusal }: Decision, message: string, isHedge = false): boolean => {
    if (isRefused(refusal)) return false;
    const quantity = toWholeLots(order);
    if (!quantity) return false;
    const { tradingSymbol, side, isExit } = order;
    const strikePrice = String(readSymbol(tradingSymbol).strike);
    const logContext = { strikePrice, message, qty: quantity, executedAt: now() };
    if (order.isAlone) {
      const leg = { tradingSymbol, action: side, netQuantity: quantity, isExit, positionBroker };
      void placeLegs({ orders: [leg], logContext });
    } else if (side === 'BUY') void buy({ tradingSymbol, logContext, isExit, exitQty: quantity });
    else void sell({ tradingSymbol, logContext, isExit, orderQuantity: quantity, isHedge });
    if (order.beside) send({ order: order.beside }, message);
    return true;
  };

  /** Buys or sells on a row, which has `held` units that this order can close. Answers whether an order leaves. */
  const trade = (
    side: Press['side'],
    tradingSymbol: TradingSymbol,
    units: number,
    message: string,
    { isHedge = false, held = 0 } = {},
  ): boolean =>
    !isRefused(whyExiting()) && send(decide({ side, tradingSymbol, units, held }), message, isHedge);

  /** Closes a position, or a part of it, also while an exit of all positions is under way. */
  const exit = ({ tableType, tradingSymbol, netQuantity }: PositionActions, wanted: number): void => {
    const units = Math.min(wanted, netQuantity);
    const press = { side: closingSide[tableType], tradingSymbol, units, held: netQuantity };
    send(decide(press), `User Action Position Exit ${tableType}`);
  };

  const move = async ({
    order,
    position,
    ...wanted
  }: Omit<PositionShift, 'target'> & { order: PressedOrder }) => {
    const executedAt = now();
    const { tableType } = position;
    const { tradingSymbol, target, isAlone } = order;
    const isListed = target && (await getExchangeId(target, thirdPartyBroker));
    const netQuantity = tableType === 'Sold' ? -position.netQuantity : position.netQuantity;
    const holder = isAlone ? positionBroker : primaryBroker;
    if (refuseIfLeaving(cache, holder.id, { tradingSymbol, netQuantity })) return;
    const quantity = toWholeLots(order);
    if (!quantity) return;
    // With one leg alone the position would be closed, or doubled.
    if (!isListed) {
      enqueueSnackbar(`Move ${wanted.direction} strike not available`, { variant: 'warning' });
      return;
    }
    const legs = shiftLegs(tableType, tradingSymbol, target, quantity);
    // If the limits left room for only half of the quantity at the new strike, half of a hedge would be gone.
    const limited = limitRefusal(cache, legs, isAlone ? positionBroker : undefined);
    if (limited) {
      enqueueSnackbar(`${limited}. Nothing was moved.`, { variant: 'error' });
      return;
    }
    const fromStrikePrice = String(readSymbol(tradingSymbol).strike);
    const strikePrice = readSymbol(legs[0].tradingSymbol).strike;
    const logContext = { ...wanted.logContext, fromStrikePrice, strikePrice, executedAt };
    const orders = isAlone ? legs.map((leg) => ({ ...leg, positionBroker })) : legs;
    await placeLegs({ orders, logContext, isRoll: true });
  };

  /** Moves a position, or a part of it, to another strike. Answers whether that may be done now. */
  const shift = ({ target, ...shifted }: PositionShift): boolean => {
    const { tableType, tradingSymbol, netQuantity } = shifted.position;
    const units = Math.min(shifted.quantity, netQuantity);
    const press = { side: closingSide[tableType], tradingSymbol, target, units, held: netQuantity };
    const { order, refusal } = decide(press);
    if (isRefused(refusal ?? whyExiting())) return false;
    void move({ ...shifted, order });
    return true;
  };

  return { trade, exit, shift, isTrading: isBuying || isSelling };
};
