import type { QueryClient } from '@tanstack/react-query';
import { getOrderId } from '../../gateway';
import { BrokersAlias, setting, userSettingsKey } from '../../model';
import { verifyOrder } from '../orderBook';
import type { OrderExecutor } from '../records';

export type SetTimestamp = (orderId: string, time: number) => void;

interface Run {
  buys?: OrderExecutor[];
  sells?: OrderExecutor[];
  /** Within a pair the sell goes before the buy. */
  sellFirst?: boolean;
  cache: QueryClient;
  setTimestamp: SetTimestamp;
}

/**
 * Carries out the orders of one action. On each account the first buy and the first sell form a pair, then the
 * second ones, and so on: in a pair the buy comes first, so that a hedge stands before what it covers. Pairs and
 * accounts do not wait for each other. Resolves when every order has been answered: to true when there were any
 * and all went through.
 */
export const runExecutors = async ({
  buys = [],
  sells = [],
  sellFirst = false,
  cache,
  setTimestamp,
}: Run): Promise<boolean> => {
  let isComplete = buys.length + sells.length > 0;
  const run = async ({ execute }: OrderExecutor) => {
    const outcome = await execute();
    if (!outcome) isComplete = false;
    if (!outcome || outcome.brokerAlias === BrokersAlias.PAPERTRADE) return;
    const orderId = getOrderId(outcome.result, outcome.brokerAlias);
    if (orderId) setTimestamp(orderId, outcome.arrivedAt);
  };
  const runPair = async (pair: (OrderExecutor | undefined)[]) => {
    for (const executor of pair) if (executor) await run(executor);
  };
  const runAccount = async (id: number) => {
    const [first = [], second = []] = (sellFirst ? [sells, buys] : [buys, sells]).map((side) =>
      side.filter(({ brokerId }) => brokerId === id),
    );
    const pairs = Array.from({ length: Math.max(first.length, second.length) }, (_, k) => [
      first[k],
      second[k],
    ]);
    await Promise.all(pairs.map(runPair));
  };

  const accounts = new Set([...buys, ...sells].map(({ brokerId }) => brokerId));
  await Promise.all([...accounts].map(runAccount));
  if (setting(cache.getQueryData(userSettingsKey), 'isPaperMode')) void verifyOrder(cache);
  return isComplete;
};
