import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import type { FlowResult } from '../../execution';
import {
  awaitLeaving,
  type ExitAllInput,
  useExitAddSelectedPosition,
  useExitAllPositions,
} from '../../execution/page';
import type { BrokerAccount, PositionsStoryRow } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { hasOpenOrder } from '../../orderupdates/page';
import { storyOf } from '../engines/heldPositions';
import { openingsUnderWay } from '../engines/openingsUnderWay';

/** Whether the position is still open when the orders that were closing it have ended, and none of them rests. */
const staysOpen = async (
  cache: QueryClient,
  account: BrokerAccount,
  position: PositionsStoryRow,
): Promise<boolean> => {
  const { tradingSymbol, netQuantity } = position;
  if (!(await awaitLeaving(cache, account.id, position))) return false;
  if (await hasOpenOrder(cache, account, tradingSymbol)) return false;
  const story = storyOf(cache, account.id) ?? [];
  return story.some((row) => row.tradingSymbol === tradingSymbol && row.netQuantity * netQuantity > 0);
};

/**
 * A full exit that is not lost with an order that it gives way to: where that one comes to nothing, the position is
 * exited afterwards. So is what a roll or any other order opens that was under way. Resolves with the first exit.
 */
export const useExitWhatStays = () => {
  const cache = useQueryClient();
  const { primaryBroker } = useInstrumentStoreContext();
  const { mutateAsync: exitAll } = useExitAllPositions();
  const { exit: exitSelected } = useExitAddSelectedPosition();
  return (exit: ExitAllInput): Promise<FlowResult | ''> => {
    const { logContext, forExitPositionBroker, onlyBuySell: underlying } = exit;
    const account = forExitPositionBroker ?? primaryBroker;
    const exitWhatStays = async (position: PositionsStoryRow) => {
      if (!(await staysOpen(cache, account, position))) return;
      exitSelected.mutate({ tradingSymbols: [position.tradingSymbol], logContext, forExitPositionBroker });
    };
    const exitOpened = (symbols: string[]) =>
      storyOf(cache, account.id)
        ?.filter((row) => row.netQuantity !== 0 && symbols.includes(row.tradingSymbol))
        .filter((row) => !underlying || row.instrument === underlying)
        .forEach(exitWhatStays);
    for (const opening of openingsUnderWay(cache, account.id)) void opening.then(exitOpened);
    return exitAll({ ...exit, onGivingWay: (positions) => positions.forEach(exitWhatStays) });
  };
};
