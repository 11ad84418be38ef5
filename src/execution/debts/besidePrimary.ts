import type { QueryClient } from '@tanstack/react-query';
import { type BrokerAccount, primaryBrokerKey } from '../../model';
import { shareUpToLots } from '../placement/owed/noteDebts';
import type { Debt } from '../placement/owed/owedExits';
import type { SideOrders } from '../placement/side/sideOrders';
import { type ExitedOption, entriesOf, exitsOf, figuresOf } from '../placement/underway/exitedOption';

const optionOfPrimary = (cache: QueryClient, { ofPrimary, side }: Debt): ExitedOption => ({
  accountId: cache.getQueryData(primaryBrokerKey)?.id ?? 0,
  tradingSymbol: ofPrimary,
  side,
});

/** Units held, with what is about to be opened and without what is known to be closed. The positions may lack both. */
const unitsHeld = (cache: QueryClient, option: ExitedOption): number => {
  const { tradedInFlight, tradedAtRest } = exitsOf(cache, option);
  const held = figuresOf(cache, option).held - tradedInFlight - tradedAtRest;
  return Math.max(0, held) + entriesOf(cache, option).inFlight();
};

/** What an account holds beyond its share of what the primary holds. */
export const unitsBeyondPrimary = (cache: QueryClient, debt: Debt, account: BrokerAccount): number => {
  const ofPrimary = unitsHeld(cache, optionOfPrimary(cache, debt));
  return unitsHeld(cache, debt) - shareUpToLots(cache, account, debt.ofPrimary, ofPrimary);
};

const exitsOfPrimary = (cache: QueryClient, debt: Debt): SideOrders =>
  exitsOf(cache, optionOfPrimary(cache, debt));

/** Whether an exit of the primary's waits at its broker. Stop orders do not count. */
export const isPrimaryWaiting = (cache: QueryClient, debt: Debt): boolean =>
  exitsOfPrimary(cache, debt).isAnyExitListed;

/** Whether an exit of the primary's is on its way, or waits at its broker. */
export const isPrimaryClosing = (cache: QueryClient, debt: Debt): boolean =>
  exitsOfPrimary(cache, debt).inFlight() > 0 || isPrimaryWaiting(cache, debt);
