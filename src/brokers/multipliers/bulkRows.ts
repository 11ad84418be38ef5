import type { AutoMultipliers, BrokerMultiplierUpdate } from '../../execution';
import { accountOfEntry, type MultiplierEntry } from '../../execution/page';
import type { Typed } from './pieces';

/** One family account in the bulk dialog. */
export interface BulkMultiplierRow {
  id: number;
  /** The account's label. */
  brokerName: string;
  margin: Typed;
  multiplier: Typed;
  customNifty: boolean;
  nifty_multiplier: Typed;
  customSensex: boolean;
  sensex_multiplier: Typed;
}

export const bulkRowOf = (
  entry: MultiplierEntry,
  margin: number,
  auto: AutoMultipliers,
): BulkMultiplierRow => {
  const { id, marketUserId, interactiveUserId } = accountOfEntry(entry);
  const { multiplier, nifty_multiplier: nifty, sensex_multiplier: sensex } = entry;
  return {
    id,
    brokerName: marketUserId || interactiveUserId || 'Broker',
    margin,
    multiplier: multiplier ?? '',
    customNifty: Boolean(nifty),
    nifty_multiplier: nifty || auto.niftyMultiplier,
    customSensex: Boolean(sensex),
    sensex_multiplier: sensex || auto.sensexMultiplier,
  };
};

/** The multipliers as the margins give them. Where these give none, the account is too small: what was set stays. */
export const withAuto = (row: BulkMultiplierRow, auto: AutoMultipliers): BulkMultiplierRow => {
  const customNifty = auto.niftyMultiplier > 0 || row.customNifty;
  const nifty_multiplier = auto.niftyMultiplier || row.nifty_multiplier;
  const followsBase = !customNifty || !Number(nifty_multiplier);
  return {
    ...row,
    // What the margins give as the base is for Sensex.
    multiplier: (!followsBase && auto.multiplier) || row.multiplier,
    customNifty,
    nifty_multiplier,
    customSensex: auto.sensexMultiplier > 0 || row.customSensex,
    sensex_multiplier: auto.sensexMultiplier || row.sensex_multiplier,
  };
};

const custom = (isOn: boolean, value: Typed): number | null => (isOn && value !== '' ? Number(value) : null);

export const updateOf = (row: BulkMultiplierRow): BrokerMultiplierUpdate => ({
  id: Number(row.id),
  multiplier: Number(row.multiplier) || 0,
  nifty_multiplier: custom(row.customNifty, row.nifty_multiplier),
  sensex_multiplier: custom(row.customSensex, row.sensex_multiplier),
});
