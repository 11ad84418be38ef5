import { type UseQueryResult, useQueryClient } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import {
  useBrokerSLTarget,
  useCustomBuy,
  useCustomSell,
  useOrderLatency,
  useXtsOrderBook,
} from '../../execution/page';
import type { BrokerAccount } from '../../model';
import { useWhenChanged } from '../../model/page';
import { useXtsBalance, useXtsTradeBook } from '../accountBooks';
import { useExecutionCooldowns } from '../duties/cooldowns';
import type { StreamFormat } from '../duties/format';
import { OrderStream } from '../duties/orderStream';
import { positionsKey } from '../keys';
import { usePositionsStory, useXtsPositions } from '../positions/hooks';
import { reportPrimaryFills } from '../primaryFills';

/** The cache may still hold what the book was before the account was last switched off. */
const isUpToDate = ({ isFetchedAfterMount, isEnabled }: UseQueryResult): boolean =>
  isFetchedAfterMount || !isEnabled;

/**
 * Keeps the books of one account in the cache and gives what answers its events, once it is known what has happened
 * earlier in the day.
 */
export const useOrderStream = (account: BrokerAccount, format: StreamFormat): OrderStream | undefined => {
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

  // All that it is given stays the same for as long as the account is mounted.
  const [stream] = useState(
    () =>
      new OrderStream(account, format, {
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
      }),
  );
  usePositionsStory(account, positionsKey(account.id), () => stream.refresh());
  useEffect(() => () => stream.end(), [stream]);

  const isDayKnown = isUpToDate(orderBook) && isUpToDate(tradeBook);
  useEffect(() => {
    if (isDayKnown) stream.rememberDay();
  }, [stream, isDayKnown]);
  useWhenChanged([isDayKnown, orderBook.data], () => {
    if (isDayKnown) stream.chaseMarketLimitOrders();
  });
  return isDayKnown ? stream : undefined;
};
