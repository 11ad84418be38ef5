import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import type { FlowResult } from '../../execution';
import {
  awaitLeaving,
  type ExitAllInput,
  useExitAddSelectedPosition,
  useExitAllPositions,
} from '../../execution/page';
import { type BrokerAccount, type PositionsStoryRow, positionsStoryKey } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { hasOpenOrder } from '../../orderupdates/page';

/** Whether the position is still open when the orders that were closing it have ended, and none of them rests. */
const staysOpen = async (
  cache: QueryClient,
  account: BrokerAccount,
  position: PositionsStoryRow,
): Promise<boolean> => {
  const { tradingSymbol, netQuantity } = position;
  if (!(await awaitLeaving(cache, account.id, position))) return false;
  if (await hasOpenOrder(cache, account, tradingSymbol)) return false;
  const story = cache.getQueryData(positionsStoryKey(account.id))?.data ?? [];
  return story.some((row) => row.tradingSymbol === tradingSymbol && row.netQuantity * netQuantity > 0);
};

/**
 * A full exit that is not lost with an order that it gives way to: where that one comes to nothing, the position is
 * exited afterwards. Resolves with the first exit.
 */
export const useExitWhatStays = () => {
  const cache = useQueryClient();
  const { primaryBroker } = useInstrumentStoreContext();
  const { mutateAsync: exitAll } = useExitAllPositions();
  const { exit: exitSelected } = useExitAddSelectedPosition();
  return (exit: ExitAllInput): Promise<FlowResult | ''> => {
    const { logContext, forExitPositionBroker } = exit;
    const exitWhatStays = async (position: PositionsStoryRow) => {
      if (!(await staysOpen(cache, forExitPositionBroker ?? primaryBroker, position))) return;
      exitSelected.mutate({ tradingSymbols: [position.tradingSymbol], logContext, forExitPositionBroker });
    };
    return exitAll({ ...exit, onGivingWay: (positions) => positions.forEach(exitWhatStays) });
  };
};
