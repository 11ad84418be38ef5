import { useState } from 'react';
import { NetPremiumLabel } from '../rules/page';
import { LegEditor } from './legs/LegEditor';
import { defaultLeg, withIds } from './legs/legs';
import { useLegContract } from './legs/useLegContract';

/** An order of legs that the trader puts together himself. Another contract begins with one empty leg. */
export const CustomOrders = () => {
  const contract = useLegContract();
  const contractName = `${contract.underlying} ${contract.expiry}`;
  const blank = { contractName, legs: [defaultLeg(contract.expiry)] };
  const [draft, setDraft] = useState(blank);
  if (draft.contractName !== contractName) setDraft(blank);

  const legs = withIds(draft.legs, contract);
  return (
    <LegEditor
      screen="custom"
      contract={contract}
      legs={legs}
      setLegs={(edited) => setDraft({ contractName, legs: edited })}
      netPremium={<NetPremiumLabel orders={legs} />}
    />
  );
};
