import { QueryObserver, useQueryClient } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { orderBookKey } from '../../execution';
import {
  useBrokerSLTarget,
  useCustomBuy,
  useCustomSell,
  useOrderLatency,
  useXtsOrderBook,
} from '../../execution/page';
import { debounce } from '../../marketdata';
import type { BrokerAccount } from '../../model';
import { useXtsBalance, useXtsTradeBook } from '../accountBooks';
import { useExecutionCooldowns } from '../duties/cooldowns';
import type { StreamFormat } from '../duties/format';
import { OrderStream } from '../duties/orderStream';
import { positionsKey } from '../keys';
import { usePositionsStory, useXtsPositions } from '../positions/hooks';
import { reportPrimaryFills } from '../primaryFills';
import { registerCatchUp } from '../uncopiedFills';

/** Keeps the books of one account in the cache, and returns the stream that answers its events. */
export const useOrderStream = (account: BrokerAccount, format: StreamFormat): OrderStream => {
  const cache = useQueryClient();
  const latency = useOrderLatency();
  const { triggerExecutionCooldown, triggerSLExecutionCooldown } = useExecutionCooldowns();
  const { mutate: sell } = useCustomSell(true);
  const { mutate: buy } = useCustomBuy(true);
  const orderBook = useXtsOrderBook(account);
  const tradeBook = useXtsTradeBook(account);
  const positions = useXtsPositions(account);
  const balance = useXtsBalance(account);
  useBrokerSLTarget(account.id);

  // All that the stream is given stays the same for as long as the account is mounted.
  const [stream] = useState(() => {
    const begun = new OrderStream(account, format, {
      cache,
      latency,
      holdEngines: () => {
        triggerExecutionCooldown();
        if (format.duties.keepsStopOrders) triggerSLExecutionCooldown();
      },
      sell,
      buy,
      syncStopOrders: reportPrimaryFills,
      refetch: {
        orderBook: orderBook.refetch,
        tradeBook: tradeBook.refetch,
        positions: positions.refetch,
        balance: balance.refetch,
      },
    });
    begun.awaitDay();
    return begun;
  });
  usePositionsStory(account, positionsKey(account.id), stream);
  useEffect(() => () => stream.end(), [stream]);
  useEffect(() => registerCatchUp(cache, () => stream.catchUp()), [cache, stream]);

  useEffect(() => {
    // Most brokers' messages are written into the order book one by one, too often to draw the component each time.
    const chase = debounce(() => stream.chaseMarketLimitOrders(), 0);
    const stopWatching = new QueryObserver(cache, {
      queryKey: orderBookKey(account.id),
      enabled: false,
      notifyOnChangeProps: ['data'],
    }).subscribe(() => chase.ask());
    chase.ask();
    return () => {
      stopWatching();
      chase.cancel();
    };
  }, [cache, account.id, stream]);
  return stream;
};
