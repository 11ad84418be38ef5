import type { BrokersAlias, InstrumentData } from '../../model';
import { loadedInstruments } from '../../model/page';
import type { HeldOption } from './format';
import { positionsFormats } from './table';

/** What an answer with positions says of the program's options. A row that cannot be read is left out. */
export const heldOptions = (brokerName: BrokersAlias, body: unknown): HeldOption[] => {
  const { rowsOf, isTraded, merge, read } = positionsFormats[brokerName];
  // The brokers that name options as the program does are read without them.
  const instruments = (loadedInstruments() ?? {}) as InstrumentData;
  const rows = rowsOf(body) ?? [];
  return (merge ? merge(rows) : rows).flatMap((row) => {
    if (isTraded && !isTraded(row)) return [];
    try {
      return read(row, instruments) ?? [];
    } catch {
      return [];
    }
  });
};
