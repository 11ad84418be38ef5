import type { BrokersAlias, InstrumentData } from '../../model';
import { loadedInstruments } from '../../model/page';
import type { BrokerRow } from '../brokerRows';
import type { HeldOption } from './format';
import { positionsFormats } from './table';

type KnownRows = WeakMap<BrokerRow, HeldOption[]>;

/** By instrument lists: what each row was read as. A fill changes one of hundreds, and only that is read again. */
const knownByLists = new WeakMap<InstrumentData, KnownRows>();

/** What an answer with positions says of the program's options. A row that cannot be read is left out. */
export const heldOptions = (brokerName: BrokersAlias, body: unknown): HeldOption[] => {
  const { rowsOf, isTraded, merge, read } = positionsFormats[brokerName];
  // Brokers that name options as the program does can be read without instrument lists.
  const instruments = (loadedInstruments() ?? {}) as InstrumentData;
  const knownRows: KnownRows = knownByLists.get(instruments) ?? new WeakMap();
  knownByLists.set(instruments, knownRows);
  const readRow = (row: BrokerRow): HeldOption[] => {
    const held = !isTraded || isTraded(row) ? read(row, instruments) : undefined;
    return held ? [held] : [];
  };
  const rows = rowsOf(body) ?? [];
  return (merge ? merge(rows) : rows).flatMap((row) => {
    try {
      const known = knownRows.get(row);
      if (known) return known;
      const held = readRow(row);
      knownRows.set(row, held);
      return held;
    } catch {
      return [];
    }
  });
};
