import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useRef, useState } from 'react';
import {
  useBrokerSLTarget,
  useCustomBuy,
  useCustomSell,
  useOrderLatency,
  useXtsOrderBook,
} from '../../execution/page';
import type { BrokerAccount } from '../../gateway';
import { useOrderStoreContext } from '../../model/page';
import { useXtsBalance, useXtsTradeBook } from '../accountBooks';
import { chaseMarketLimitOrders } from '../duties/chase';
import { useExecutionCooldowns } from '../duties/cooldowns';
import type { StreamFormat } from '../duties/format';
import { OrderStream } from '../duties/orderStream';
import { usePositionsStory, useXtsPositions } from '../positions/hooks';
import { useSLOrder } from '../stopLossOrder';

/** Keeps the books of one account in the cache and gives what answers its events. */
export const useOrderStream = (account: BrokerAccount, format: StreamFormat): OrderStream => {
  const cache = useQueryClient();
  const latency = useOrderLatency();
  const { triggerExecutionCooldown, triggerSLExecutionCooldown } = useExecutionCooldowns();
  const { orderQuantity } = useOrderStoreContext();
  const chosenQuantity = useRef(orderQuantity);
  const { mutate: sell } = useCustomSell(true);
  const { mutate: buy } = useCustomBuy(true);
  const { mutate: placeStopLoss } = useSLOrder();
  const orderBook = useXtsOrderBook(account);
  const tradeBook = useXtsTradeBook(account);
  const positions = useXtsPositions(account);
  const balance = useXtsBalance(account);
  useBrokerSLTarget(account.id);
  usePositionsStory(account, positions.data);

  // All that it is given stays the same for as long as the account is mounted.
  const [stream] = useState(
    () =>
      new OrderStream(account, format, {
        cache,
        latency,
        holdEngines: () => {
          triggerExecutionCooldown();
          triggerSLExecutionCooldown();
        },
        sell,
        buy,
        placeStopLoss,
        orderQuantity: () => chosenQuantity.current,
        refetch: {
          orderBook: orderBook.refetch,
          tradeBook: tradeBook.refetch,
          positions: positions.refetch,
          balance: balance.refetch,
        },
      }),
  );
  useEffect(() => {
    chosenQuantity.current = orderQuantity;
  }, [orderQuantity]);
  useEffect(() => chaseMarketLimitOrders(orderBook.data?.data, stream.desk), [stream, orderBook.data]);
  useEffect(() => () => stream.end(), [stream]);
  return stream;
};
