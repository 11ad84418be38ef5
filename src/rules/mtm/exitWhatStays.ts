import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import type { FlowResult } from '../../execution';
import {
  awaitLeaving,
  type ExitAllInput,
  openingsOnTheirWay,
  refreshOrderBook,
  restrictedPositions,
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
  // Some order books follow a fill only when they are read again.
  if (await hasOpenOrder(cache, account, tradingSymbol)) await refreshOrderBook(cache, account);
  if (await hasOpenOrder(cache, account, tradingSymbol)) return false;
  const story = storyOf(cache, account.id) ?? [];
  return story.some((row) => row.tradingSymbol === tradingSymbol && row.netQuantity * netQuantity > 0);
};

/**
 * An exit that is not lost with an order that it gives way to: where that one comes to nothing, the position is
 * exited afterwards. So is what a roll or any other order opens that was under way. Resolves with the first exit.
 */
export const useExitWhatStays = () => {
  const cache = useQueryClient();
  const { primaryBroker } = useInstrumentStoreContext();
  const { mutateAsync: exitAll } = useExitAllPositions();
  const { exit: exitSelected } = useExitAddSelectedPosition();
  return (exit: ExitAllInput): Promise<FlowResult | ''> => {
    const { logContext, forExitPositionBroker, onlyBuySell, exitQty = 1 } = exit;
    const account = forExitPositionBroker ?? primaryBroker;
    const isWhole = exitQty === 1;
    const openRows = () => (storyOf(cache, account.id) ?? []).filter((row) => row.netQuantity !== 0);
    // What is open now gets its share from the first exit, and must not give a second one.
    const served = new Set(isWhole ? [] : openRows().map((row) => row.tradingSymbol));
    const exitWhatStays = async (position: PositionsStoryRow) => {
      if (!(await staysOpen(cache, account, position))) return;
      exitSelected.mutate({
        tradingSymbols: [position.tradingSymbol],
        exitQty,
        logContext,
        forExitPositionBroker,
      });
    };
    const exitOpened = (symbols: string[]) =>
      (onlyBuySell ? restrictedPositions(openRows(), onlyBuySell, () => undefined) : openRows())
        .filter(({ tradingSymbol }) => symbols.includes(tradingSymbol) && !served.has(tradingSymbol))
        .forEach((position) => {
          // A roll and its order both tell of the same option.
          if (!isWhole) served.add(position.tradingSymbol);
          void exitWhatStays(position);
        });
    for (const opening of [...openingsUnderWay(cache, account.id), ...openingsOnTheirWay(cache, account.id)])
      void opening.then(exitOpened);
    return exitAll({ ...exit, onGivingWay: (positions) => isWhole && positions.forEach(exitWhatStays) });
  };
};
