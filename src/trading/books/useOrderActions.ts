import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useMemo } from 'react';
import { useCustomBuy, useCustomSell, useExitMultiplePositions, verifyOrder } from '../../execution/page';
import type { ModifyOrderRequest } from '../../gateway';
import { BrokersAlias, catchErrors, now, type OptionType } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { useCancelOrder, useModifyOrder } from '../../orderupdates/page';
import { logInfo } from '../../shell/logging/page';
import type { NormalizedOrder } from '../records';
import { decideRetry } from './orderActions';
import { resolveOrderTradingSymbol } from './resolveOrderTradingSymbol';

const sayWhy = (failure: unknown): void => {
  const answer = catchErrors(failure);
  const { description, message = answer.message } = answer.errorData ?? {};
  const reason = answer instanceof Error ? undefined : description || message;
  enqueueSnackbar(reason || 'Something went wrong', { variant: 'error' });
};

/** What the order book does with its orders, at the account that it shows. */
export const useOrderActions = () => {
  const cache = useQueryClient();
  const { primaryBroker, positionBroker } = useInstrumentStoreContext();
  const { mutateAsync: modify } = useModifyOrder(false);
  const { mutateAsync: cancel } = useCancelOrder(false);
  const { mutate: buy } = useCustomBuy(false);
  const { mutate: sell } = useCustomSell(false);
  const { mutate: placeLegs } = useExitMultiplePositions();

  // The same functions until the account changes, or the grid would build its columns anew with every price.
  return useMemo(() => {
    const isPaper = positionBroker.brokerName === BrokersAlias.PAPERTRADE;

    /** A paper order is changed by placing it again under its own id. */
    const placeAgain = (order: NormalizedOrder, change: ModifyOrderRequest) => {
      const tradingSymbol = String(order.symbol);
      const [, , type, strike] = tradingSymbol.split(' ');
      const strikePrice = Number(strike);
      const terms = {
        strikePrice,
        type: type as OptionType,
        tradingSymbol,
        orderType: change.modifiedOrderType,
        limitPrice: change.modifiedLimitPrice,
        order_id: Number(order.AppOrderID),
        logContext: { strikePrice, message: 'User Action Modify Order', executedAt: now() },
      };
      const quantity = Number(order.OrderQuantity);
      if (order.OrderSide === 'BUY') buy({ ...terms, exitQty: quantity });
      else sell({ ...terms, orderQuantity: quantity, isHedge: false });
    };

    const handleModifyOrderSubmit = async (order: NormalizedOrder, change: ModifyOrderRequest) => {
      if (isPaper) return placeAgain(order, change);
      await modify({ modifiedOrder: change, broker: positionBroker }).catch(sayWhy);
    };

    const handleCancelOrder = async (order: NormalizedOrder) => {
      const appOrderID = order.AppOrderID!;
      try {
        await cancel({ appOrderID });
      } catch (failure) {
        sayWhy(failure);
        return;
      }
      logInfo('User Action Cancel Order', { appOrderID, order, brokerName: positionBroker.brokerName });
      // No stream tells of paper orders, and the tick would go on to fill this one.
      if (isPaper) await verifyOrder(cache);
    };

    const handleRetryOrder = async (order: NormalizedOrder) => {
      const executedAt = now();
      const tradingSymbol = await resolveOrderTradingSymbol(order).catch(() => '');
      const leg = decideRetry(order, tradingSymbol);
      if (!leg) {
        const notice = `The order for ${order.symbol} was not sent: its option or its side is not known.`;
        enqueueSnackbar(notice, { variant: 'error' });
        return;
      }
      const { action, strikePrice, derivativeType: type, netQuantity: quantity } = leg;
      const side = action === 'SELL' ? 'Sell' : 'Buy';
      const message = `User Action Retry Order From OrderBook ${side}`;
      const logContext = { strikePrice, message, executedAt, order };
      const option = { strikePrice, type, tradingSymbol, logContext };
      // What a copying account lacks goes there alone; the others have theirs.
      if (positionBroker.id !== primaryBroker.id) {
        placeLegs({ orders: [{ ...leg, positionBroker }], logContext });
      } else if (action === 'SELL') sell({ ...option, orderQuantity: quantity, isHedge: false });
      else buy({ ...option, exitQty: quantity });
    };

    return { handleModifyOrderSubmit, handleCancelOrder, handleRetryOrder };
  }, [cache, primaryBroker.id, positionBroker, modify, cancel, buy, sell, placeLegs]);
};
