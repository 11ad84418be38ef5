import { enqueueSnackbar } from 'notistack';
import { useEffect, useLayoutEffect, useState } from 'react';
import type { CustomOrderLeg } from '../../execution';
import { useInstrumentStoreContext } from '../../model/page';
import { applyStrategyTemplate } from '../catalogue/applyStrategyTemplate';
import { areSameLegs, withIds } from '../legs/legs';
import type { LegContract } from '../records';

/** How long no leg can be placed after a change: a press that was meant for the former legs does nothing. */
const HOLD_MS = 2000;

/** The trader's version of a template, with the contract and the ATM strike for which it was laid out. */
interface Draft {
  legs: CustomOrderLeg[];
  contractName: string;
  atm: number;
}

/** The legs of a strategy. They follow contract and ATM strike, and edits last only until one of these changes. */
export const useStrategyLegs = (strategyId: string, contract: LegContract) => {
  const { atmPrice: atm } = useInstrumentStoreContext();
  // A list of instruments that comes late makes a new record of the same contract.
  const contractName = [contract.underlying, contract.expiry, contract.expiries[0]].join();
  const [draft, setDraft] = useState<Draft>();
  const [hold, setHold] = useState<{ atm: number }>();
  const isCurrent = draft?.contractName === contractName && draft.atm === atm;

  useLayoutEffect(() => {
    if (!draft || isCurrent) return;
    setDraft(undefined);
    if (draft.contractName !== contractName) return;
    if (areSameLegs(draft.legs, applyStrategyTemplate(strategyId, draft.atm, contract))) return;
    enqueueSnackbar('The ATM strike moved: the legs were reset.', { variant: 'warning' });
    setHold({ atm: draft.atm });
  }, [draft, isCurrent, strategyId, contract, contractName]);

  useEffect(() => {
    if (!hold) return;
    const timer = setTimeout(() => setHold(undefined), HOLD_MS);
    return () => clearTimeout(timer);
  }, [hold]);

  return {
    legs: withIds(isCurrent ? draft.legs : applyStrategyTemplate(strategyId, atm, contract), contract),
    setLegs: (legs: CustomOrderLeg[]) => setDraft({ legs, contractName, atm }),
    resetLegs: () => setDraft(undefined),
    isOnHold: hold !== undefined,
    /** The legs lie around the middle of the listed strikes, however far from the money that is. */
    hasNoAtm: atm === 0 && !isCurrent,
  };
};
