import { useLayoutEffect, useState } from 'react';
import { type MultiplierEntry, primaryEntry, storedMargin } from '../../execution/page';
import { type ContractExpirations, getLotAndFreezeQty, indexContractExpirationsKey } from '../../model';
import { useCacheEntry, useWhenChanged } from '../../model/page';
import type { Typed } from './pieces';
import type { Multipliers } from './withAuto';

export interface CalculatorStart {
  calcModalOpen: boolean;
  initialPrimaryMargin?: number;
  initialSecondaryMargin?: number;
  initialInstrumentName?: string;
  brokers?: readonly MultiplierEntry[];
  /** When absent, the page's own contracts count. */
  indexContractExpirations?: ContractExpirations;
  /** Takes the multipliers over for an account. Without it, the calculator only shows them. */
  onApplyMultipliers?: (multipliers: Multipliers) => void;
}

interface Fields {
  primaryMargin: Typed;
  secondaryMargin: Typed;
  lotSize: Typed;
  freezeQty: Typed;
  instrumentName: string;
}

const blank = {
  primaryMargin: 100_000,
  secondaryMargin: 50_000,
  lotSize: 65,
  freezeQty: 1755,
  instrumentName: 'NIFTY',
} satisfies Fields;

const positive = (value = 0): number => Math.max(value, 0);

const fieldsAtOpening = (
  start: CalculatorStart,
  lastName: string,
  contracts?: ContractExpirations,
): Fields => {
  const primary = primaryEntry(start.brokers ?? []);
  const instrumentName = start.initialInstrumentName || lastName;
  const { lotSize, freezeQty } = getLotAndFreezeQty(instrumentName, contracts);
  // An account must not copy by an example: beside a real margin, that could make fifty lots of one.
  const exampleFor = (margin: number | undefined, example: number) =>
    start.onApplyMultipliers && margin !== undefined ? 0 : example;
  return {
    primaryMargin:
      positive(start.initialPrimaryMargin) ||
      (primary && storedMargin(primary)) ||
      exampleFor(start.initialPrimaryMargin, blank.primaryMargin),
    secondaryMargin:
      positive(start.initialSecondaryMargin) ||
      exampleFor(start.initialSecondaryMargin, blank.secondaryMargin),
    lotSize: lotSize || blank.lotSize,
    freezeQty: freezeQty || blank.freezeQty,
    instrumentName,
  };
};

/** The calculator's fields. They are set afresh at each opening; only the chosen underlying carries over. */
export const useCalculator = (start: CalculatorStart) => {
  const { data: pageContracts } = useCacheEntry(indexContractExpirationsKey);
  const contracts = start.indexContractExpirations ?? pageContracts;
  const [fields, setFields] = useState<Fields>(blank);
  const edit = (change: Partial<Fields>) => setFields((present) => ({ ...present, ...change }));

  // The positions window gets new contracts with every record. Equal sizes must not undo what was typed.
  const listed = getLotAndFreezeQty(fields.instrumentName, contracts);
  useWhenChanged([listed.lotSize, listed.freezeQty], () => {
    if (listed.lotSize > 0 && listed.freezeQty > 0) edit(listed);
  });
  const reset = () => {
    if (start.calcModalOpen) setFields(fieldsAtOpening(start, fields.instrumentName, contracts));
  };
  useWhenChanged([start.calcModalOpen], reset, useLayoutEffect);

  const chooseInstrument = (instrumentName: string) =>
    edit({ instrumentName, ...getLotAndFreezeQty(instrumentName, contracts) });
  return { fields, contracts, edit, chooseInstrument };
};
