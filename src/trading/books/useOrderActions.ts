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
import { catchErrors, type ModifyOrderRequest } from '../../gateway';
import { BrokersAlias, now } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import type { NormalizedOrder } from '../../orderupdates';
import { resolveOrderTradingSymbol, useCancelOrder, useModifyOrder } from '../../orderupdates/page';
import { logInfo } from '../../shell/logging/page';
import { legOf } from './orderActions';

const sayWhy = (failure: unknown): void => {
  const answer = catchErrors(failure);
  const { description, message = answer.message } = answer.errorData ?? {};
  const reason = answer instanceof Error ? undefined : description || message;
  enqueueSnackbar(reason || 'Something went wrong', { variant: 'error' });
};

const sayUnknown = ({ symbol }: NormalizedOrder): void => {
  const notice = `The order for ${symbol} was not sent: its option or its side is not known.`;
  enqueueSnackbar(notice, { variant: 'error' });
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

    /** Places an order on all copying accounts. */
    const place = (
      leg: OrderLeg,
      terms: Pick<CustomBuyInput, 'logContext' | 'orderType' | 'limitPrice' | 'order_id'>,
    ) => {
      const { action, strikePrice, derivativeType: type, tradingSymbol, netQuantity } = leg;
      const order = { strikePrice, type, tradingSymbol, ...terms };
      if (action === 'SELL') sell({ ...order, orderQuantity: netQuantity, isHedge: false });
      else buy({ ...order, exitQty: netQuantity });
    };

    const handleModifyOrderSubmit = async (order: NormalizedOrder, change: ModifyOrderRequest) => {
      if (!isPaper) {
        await modify({ modifiedOrder: change, broker: positionBroker }).catch(sayWhy);
        return;
      }
      // A paper order is changed by placing it again under its own id.
      const leg = legOf(order, String(order.symbol));
      if (!leg) return sayUnknown(order);
      place(
        { ...leg, netQuantity: change.modifiedOrderQuantity },
        {
          orderType: change.modifiedOrderType,
          limitPrice: change.modifiedLimitPrice,
          order_id: Number(order.AppOrderID),
          logContext: {
            strikePrice: leg.strikePrice,
            message: 'User Action Modify Order',
            executedAt: now(),
          },
        },
      );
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
      const leg = legOf(order, tradingSymbol);
      if (!leg) return sayUnknown(order);
      const message = `User Action Retry Order From OrderBook ${leg.action === 'SELL' ? 'Sell' : 'Buy'}`;
      const logContext = { strikePrice: leg.strikePrice, message, executedAt, order };
      // What a copying account lacks goes there alone; the others have theirs.
      if (positionBroker.id === primaryBroker.id) place(leg, { logContext });
      else placeLegs({ orders: [{ ...leg, positionBroker }], logContext });
    };

    return { handleModifyOrderSubmit, handleCancelOrder, handleRetryOrder };
  }, [cache, primaryBroker.id, positionBroker, modify, cancel, buy, sell, placeLegs]);
};
