import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { multiplierOf } from '../../execution';
import {
  isStopped,
  refuseIfLeaving,
  useCustomBuy,
  useCustomSell,
  useExitMultiplePositions,
} from '../../execution/page';
import type { LogContext } from '../../gateway';
import {
  accountLabel,
  type BrokerAccount,
  findNearestMultiple,
  now,
  readSymbol,
  type TradingSymbol,
  takesPart,
} from '../../model';
import { getExchangeId, useInstrumentStoreContext } from '../../model/page';
import { isExitTriggredKey } from '../../rules';
import { isRefusedQuantity } from '../quantity/isRefusedQuantity';
import type { PositionActions } from '../records';
import { optionAtPrimary, partToClose } from './atPrimary';
import { type ShiftDirection, shiftLegs } from './positionLegs';
import { useContractDetails } from './useContractDetails';

type Side = 'BUY' | 'SELL';

const closingSide = { Sold: 'BUY', Bought: 'SELL' } as const;

interface PositionShift {
  position: PositionActions;
  direction: ShiftDirection;
  /** Empty or absent where no strike lies there. */
  target?: TradingSymbol;
  /** In units. More than the position has is as much as it has. */
  quantity: number;
  logContext: LogContext;
}

/** Why a family account gets nothing of what is ordered at all accounts. Its exit stops it, and then switches it off. */
const whyLeftOut = (
  cache: QueryClient,
  account: BrokerAccount,
  option: TradingSymbol,
  isHere: boolean,
): string | undefined => {
  if (isStopped(cache, account.id)) return 'is being exited';
  if (!takesPart({ copyTradeStatus: account.copyTradeStatus ?? 1 })) return 'is switched off';
  return isHere || multiplierOf(account, readSymbol(option).underlying) ? undefined : 'has no multiplier';
};

/** The orders that the positions grids send. */
export const usePositionOrders = () => {
  const cache = useQueryClient();
  const { thirdPartyBroker, primaryBroker, positionBroker } = useInstrumentStoreContext();
  const contractOf = useContractDetails();
  const { mutateAsync: buy, isPending: isBuying } = useCustomBuy('position');
  const { mutateAsync: sell, isPending: isSelling } = useCustomSell('position');
  const { mutateAsync: placeLegs } = useExitMultiplePositions();
  const atPrimary = (option: TradingSymbol) => optionAtPrimary(cache, positionBroker.id, option);
  const toClose = (tradingSymbol: TradingSymbol, units: number) =>
    partToClose(cache, positionBroker.id, { tradingSymbol, units }, contractOf(tradingSymbol).LotSize || 1);

  /** Whether an exit of all positions forbids any other action now, or the shown account takes none; a notice says so. */
  const refuseWhileExiting = (tradingSymbol: TradingSymbol, isHere = false): boolean => {
    // The keys would trade at all accounts but this one.
    const ownReason =
      positionBroker.id !== primaryBroker.id && whyLeftOut(cache, positionBroker, tradingSymbol, isHere);
    if (!ownReason && !cache.getQueryData(isExitTriggredKey)) return false;
    const reason = ownReason ? `${accountLabel(positionBroker)} ${ownReason}` : 'exit is triggered';
    enqueueSnackbar(`Cannot execute action while ${reason}`, { variant: 'error' });
    return true;
  };

  /** Nothing, and a notice, for no quantity, or for a contract whose lot size is not known. */
  const toWholeLots = (tradingSymbol: TradingSymbol, quantity: number): number | undefined => {
    if (isRefusedQuantity(quantity)) return undefined;
    const { LotSize } = contractOf(tradingSymbol);
    if (LotSize) return findNearestMultiple(cache, quantity, LotSize);
    enqueueSnackbar(`Lot size not found for ${readSymbol(tradingSymbol).underlying}`, { variant: 'error' });
    return undefined;
  };

  const send = (
    side: Side,
    shown: TradingSymbol,
    wanted: number,
    message: string,
    kind: { isHedge?: boolean; isExit?: boolean },
  ): void => {
    const opened = { tradingSymbol: atPrimary(shown), units: wanted, isAlone: false };
    const { tradingSymbol, units, isAlone } = kind.isExit ? toClose(shown, wanted) : opened;
    const quantity = toWholeLots(tradingSymbol, units);
    if (!quantity) return;
    const strikePrice = String(readSymbol(tradingSymbol).strike);
    const logContext = { strikePrice, message, qty: quantity, executedAt: now() };
    if (isAlone) {
      const leg = { tradingSymbol, action: side, netQuantity: quantity, isExit: true, positionBroker };
      void placeLegs({ orders: [leg], logContext });
      return;
    }
    const option = { tradingSymbol, logContext, isExit: kind.isExit };
    if (side === 'BUY') void buy({ ...option, exitQty: quantity });
    else void sell({ ...option, orderQuantity: quantity, isHedge: kind.isHedge ?? false });
  };

  const trade = (
    side: Side,
    tradingSymbol: TradingSymbol,
    wanted: number,
    message: string,
    kind: { isHedge?: boolean; isExit?: boolean } = {},
  ): void => send(side, tradingSymbol, wanted, message, kind);

  /** Closes a position, or a part of it. */
  const exit = ({ tableType, tradingSymbol, netQuantity }: PositionActions, wanted: number): void => {
    const message = `User Action Position Exit ${tableType}`;
    send(closingSide[tableType], tradingSymbol, Math.min(wanted, netQuantity), message, { isExit: true });
  };

  /** Moves a position, or a part of it, to another strike. */
  const shift = async ({ position, direction, ...wanted }: PositionShift): Promise<void> => {
    const executedAt = now();
    const { tableType } = position;
    const moved = Math.min(wanted.quantity, position.netQuantity);
    const { tradingSymbol, units, isAlone } = toClose(position.tradingSymbol, moved);
    const target = isAlone || !wanted.target ? wanted.target : atPrimary(wanted.target);
    const isListed = target && (await getExchangeId(target, thirdPartyBroker));
    const netQuantity = tableType === 'Sold' ? -position.netQuantity : position.netQuantity;
    const holder = isAlone ? positionBroker : primaryBroker;
    if (refuseIfLeaving(cache, holder.id, { tradingSymbol, netQuantity })) return;
    const quantity = toWholeLots(tradingSymbol, units);
    if (!quantity) return;
    // With one leg alone the position would be closed, or doubled.
    if (!isListed) {
      enqueueSnackbar(`Move ${direction} strike not available`, { variant: 'warning' });
      return;
    }
    const orders = shiftLegs(tableType, tradingSymbol, target, quantity);
    const fromStrikePrice = String(readSymbol(tradingSymbol).strike);
    const strikePrice = readSymbol(orders[0].tradingSymbol).strike;
    const logContext = { ...wanted.logContext, fromStrikePrice, strikePrice, executedAt };
    const own = orders.map((leg) => ({ ...leg, positionBroker }));
    await placeLegs({ orders: isAlone ? own : orders, logContext, isRoll: true });
  };

  return {
    /** Whether the shown account alone holds it: what closes or moves it is ordered there alone. */
    isHeldAlone: (tradingSymbol: TradingSymbol) => toClose(tradingSymbol, 0).isAlone === true,
    trade,
    exit,
    shift,
    isTrading: isBuying || isSelling,
    refuseWhileExiting,
  };
};
