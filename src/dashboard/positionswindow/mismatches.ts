import type { BrokerWisePositions, OrderLeg } from '../../execution';
import { roundingOf } from '../../model';
import { findCorrections, lotSizes } from '../../rules';
import { isPrimary } from './figures';
import type { WindowState } from './windowState';

/** The corrections that a reconcile would place; false when there are none, true when that cannot be told. */
export type ReconcileResult = OrderLeg[] | boolean;

/** The result of each account, in the order of the list. */
export const findReconcileMismatches = ({
  accounts,
  indexContractExpirations,
  userSettings,
}: Pick<WindowState, 'accounts' | 'indexContractExpirations' | 'userSettings'>): ReconcileResult[] => {
  const knownLotSize = lotSizes(indexContractExpirations);
  const common = {
    primary: accounts.find((account) => isPrimary(account) && !account.isGap)?.positions ?? [],
    lotSizeOf: (tradingSymbol: string) => knownLotSize(tradingSymbol) || 1,
    rounding: roundingOf(userSettings),
  };
  const resultOf = (account: BrokerWisePositions): ReconcileResult => {
    try {
      const { legs } = findCorrections({ ...common, held: account.positions, terms: account });
      return legs.length > 0 && legs;
    } catch (failure) {
      console.error('Failed to check reconcile form BrokerWise Positions', failure);
      return true;
    }
  };
  return accounts.map((account) => !account.isGap && !isPrimary(account) && resultOf(account));
};
