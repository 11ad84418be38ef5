import type { AutoMultipliers, BrokerMultiplierUpdate } from '../../execution';
import { accountOfEntry, type MultiplierEntry } from '../../execution/page';
import { accountLabel } from '../../model';
import type { Holding } from '../../orderupdates';
import type { Typed } from './pieces';
import { type Multipliers, withAuto } from './withAuto';

/** One family account in the bulk dialog. */
export interface BulkMultiplierRow {
  id: number;
  /** What notices call the account. */
  label: string;
  /** The account's label together with its id at the broker. */
  brokerName: string;
  margin: Typed;
  multiplier: Typed;
  customNifty: boolean;
  nifty_multiplier: Typed;
  customSensex: boolean;
  sensex_multiplier: Typed;
  /** What the account held when the dialog opened. */
  held: readonly Holding[];
}

/** "Half (XTS2)": the label, and the id by which the broker knows the account. */
export const nameWithId = (entry: MultiplierEntry): string => {
  const account = accountOfEntry(entry);
  const id = account.marketUserId || account.interactiveUserId;
  const label = accountLabel(account) || id || 'Broker';
  return id && id !== label ? `${label} (${id})` : label;
};

export const bulkRowOf = (
  entry: MultiplierEntry,
  margin: number,
  auto: AutoMultipliers,
  held: readonly Holding[],
): BulkMultiplierRow => {
  const account = accountOfEntry(entry);
  const brokerName = nameWithId(entry);
  const { multiplier, nifty_multiplier: nifty, sensex_multiplier: sensex } = entry;
  return {
    id: account.id,
    label: accountLabel(account) || brokerName,
    brokerName,
    margin,
    multiplier: multiplier ?? '',
    customNifty: Boolean(nifty),
    nifty_multiplier: nifty || auto.niftyMultiplier,
    customSensex: Boolean(sensex),
    sensex_multiplier: sensex || auto.sensexMultiplier,
    held,
  };
};

export const rowWithAuto = (row: BulkMultiplierRow, auto: Multipliers): BulkMultiplierRow => {
  const { multiplier, nifty_multiplier, sensex_multiplier } = withAuto(
    {
      multiplier: row.multiplier,
      nifty_multiplier: row.customNifty ? row.nifty_multiplier : null,
      sensex_multiplier: row.customSensex ? row.sensex_multiplier : null,
    },
    auto,
  );
  return {
    ...row,
    multiplier,
    customNifty: nifty_multiplier !== null,
    nifty_multiplier: nifty_multiplier ?? row.nifty_multiplier,
    customSensex: sensex_multiplier !== null,
    sensex_multiplier: sensex_multiplier ?? row.sensex_multiplier,
  };
};

const custom = (isOn: boolean, value: Typed): number | null => (isOn && value !== '' ? Number(value) : null);

export const updateOf = (row: BulkMultiplierRow): BrokerMultiplierUpdate => ({
  id: Number(row.id),
  multiplier: Number(row.multiplier) || 0,
  nifty_multiplier: custom(row.customNifty, row.nifty_multiplier),
  sensex_multiplier: custom(row.customSensex, row.sensex_multiplier),
});
