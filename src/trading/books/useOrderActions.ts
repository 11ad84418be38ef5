import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useMemo } from 'react';
import type { OrderLeg } from '../../execution';
import {
  type CustomBuyInput,
  useCustomBuy,
  useCustomSell,
  useExitMultiplePositions,
  verifyOrder,
} from '../../execution/page';
import { quantityOrderedSince, sideOrdersOf } from '../../execution/underway';
import { catchErrors, reasonOf } from '../../gateway';
import { BrokersAlias, now, readSymbol } from '../../model';
import { getInstrumentData, useInstrumentStoreContext } from '../../model/page';
import {
  isPlacedAgain,
  orderFormatOf,
  type ReportedOrder,
  useCancelOrder,
  useModifyOrder,
} from '../../orderupdates/page';
import { logInfo } from '../../shell/logging/page';
import { nameCopies, retriedLeg } from './familyOrders';
import { legOf, type OrderChange, orderIdOf } from './orderActions';

const sayWhy = (failure: unknown): void => {
  const answer = catchErrors(failure);
  const reason = answer instanceof Error ? undefined : reasonOf(answer);
  enqueueSnackbar(reason || 'Something went wrong', { variant: 'error' });
};

const sayUnknown = ({ brokerSymbol }: ReportedOrder): void => {
  const notice = `The order for ${brokerSymbol} was not sent: its option or its side is not known.`;
  enqueueSnackbar(notice, { variant: 'error' });
};

/** Changes, cancels and repeats orders of the order book, at the account that it shows. */
export const useOrderActions = () => {
  const cache = useQueryClient();
  const { primaryBroker, positionBroker } = useInstrumentStoreContext();
  const { mutateAsync: modify } = useModifyOrder(false);
  const { mutateAsync: cancel } = useCancelOrder(false);
  const { mutate: buy } = useCustomBuy(false);
  const { mutate: sell } = useCustomSell(false);
  const { mutate: placeLegs } = useExitMultiplePositions();

  // The functions stay the same until the account changes: new ones would rebuild the grid's columns at every price.
  return useMemo(() => {
    const isPaper = positionBroker.brokerName === BrokersAlias.PAPERTRADE;
    const isPrimary = positionBroker.id === primaryBroker.id;
    /**
     * When an exit was last retried, on the page's clock, by the id of the failed order. Nobody else knows what an order
     * of an earlier page was for.
     */
    const exitedAt = new Map<string, number>();

    /** A change of the primary's order does not reach its copies, so a notice names the accounts that have one. */
    const tellOfCopies = (order: ReportedOrder, deed: 'cancelled' | 'changed') => {
      if (isPrimary && !isPaper) void nameCopies(cache, positionBroker, order, deed);
    };

    /** Places a paper order. */
    const place = (
      leg: OrderLeg,
      terms: Pick<CustomBuyInput, 'logContext' | 'orderType' | 'limitPrice' | 'order_id'>,
    ) => {
      const { action, tradingSymbol, netQuantity } = leg;
      const order = { tradingSymbol, ...terms };
      if (action === 'SELL') sell({ ...order, orderQuantity: netQuantity, isHedge: false });
      else buy({ ...order, exitQty: netQuantity });
    };

    const handleModifyOrderSubmit = async (order: ReportedOrder, change: OrderChange) => {
      if (!isPaper) {
        const modifiedOrder = {
          ...orderFormatOf(positionBroker.brokerName).changeOf(order),
          ...change,
          appOrderID: orderIdOf(order.changeId),
          modifiedOrderQuantity: order.quantity,
          modifiedStopPrice: 0,
        };
        try {
          await modify({ modifiedOrder, broker: positionBroker });
          const { tradingSymbol, side } = order;
          if (side)
            sideOrdersOf(cache, positionBroker.id, tradingSymbol, side).day.changePrice(
              order,
              change.modifiedLimitPrice,
            );
          tellOfCopies(order, 'changed');
        } catch (failure) {
          sayWhy(failure);
        }
        return;
      }
      // A paper order is changed by placing it again under its own id.
      const leg = legOf(order);
      if (!leg) return sayUnknown(order);
      place(
        { ...leg, netQuantity: order.quantity },
        {
          orderType: change.modifiedOrderType === 'LIMIT' ? 'Limit' : 'Market',
          limitPrice: change.modifiedLimitPrice,
          order_id: Number(order.changeId),
          logContext: {
            strikePrice: readSymbol(leg.tradingSymbol).strike,
            message: 'User Action Modify Order',
            executedAt: now(),
          },
        },
      );
    };

    const handleCancelOrder = async (order: ReportedOrder) => {
      const appOrderID = orderIdOf(order.changeId);
      try {
        await cancel({ appOrderID });
      } catch (failure) {
        sayWhy(failure);
        return;
      }
      tellOfCopies(order, 'cancelled');
      logInfo('User Action Cancel Order', { appOrderID, order, brokerName: positionBroker.brokerName });
      // No stream reports paper orders, and without a new order book the tick would still fill this one.
      if (isPaper) await verifyOrder(cache);
    };

    const handleRetryOrder = async (listed: ReportedOrder, click: number) => {
      const executedAt = now();
      // The book may have been read before the instrument lists were there.
      await getInstrumentData().catch(() => {});
      const order = orderFormatOf(positionBroker.brokerName).readOrder(listed.row);
      const leg = legOf(order);
      if (!leg) return sayUnknown(order);
      const option = [positionBroker.id, leg.tradingSymbol, leg.action] as const;
      const lastExit = exitedAt.get(order.id);
      // Of quick clicks only the first counts, unless it has sent an exit that has come to nothing.
      if (click > 1 && (lastExit === undefined || quantityOrderedSince(cache, ...option, lastExit) > 0))
        return;
      const placed = sideOrdersOf(cache, ...option).day.find(order.id);
      const wasExit = placed ? placed.isExit === true : lastExit !== undefined;
      const retried = retriedLeg(cache, { account: positionBroker, isPrimary, wasExit }, leg);
      if (retried.isExit) exitedAt.set(order.id, performance.now());
      if (!retried.isExit && isPlacedAgain(cache, positionBroker.id, order)) {
        const notice = `Nothing was sent: the program itself has placed this order for ${order.brokerSymbol} again, or is about to. If the last one fails as well, press "Retry" there.`;
        enqueueSnackbar(notice, { variant: 'warning' });
        return;
      }
      const message = `User Action Retry Order From OrderBook ${leg.action === 'SELL' ? 'Sell' : 'Buy'}`;
      const logContext = { strikePrice: readSymbol(leg.tradingSymbol).strike, message, executedAt, order };
      placeLegs({ orders: [retried], logContext });
    };

    return { handleModifyOrderSubmit, handleCancelOrder, handleRetryOrder };
  }, [cache, primaryBroker.id, positionBroker, modify, cancel, buy, sell, placeLegs]);
};
