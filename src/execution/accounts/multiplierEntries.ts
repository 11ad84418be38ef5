import type { QueryClient } from '@tanstack/react-query';
import { type BrokerAccount, isOn, type ShownAccount } from '../../model';
import type { BrokerWisePositions } from '../records';
import { getMargins } from './margins';

/** What the account service may send with an account beyond its record. */
interface Extras {
  margins?: { total?: number | string };
  total_margin?: number | string;
  status?: number | string | null;
}

/** An account as the list of accounts has it, or as the positions window has it. */
export type MultiplierEntry = (BrokerAccount | BrokerWisePositions) & Extras;

export const accountOfEntry = (entry: MultiplierEntry): (BrokerAccount | ShownAccount) & Extras =>
  'brokerDetails' in entry ? entry.brokerDetails : entry;

export const primaryEntry = <Entry extends MultiplierEntry>(entries: readonly Entry[]): Entry | undefined =>
  entries.find((entry) => accountOfEntry(entry).role === 'primary');

const isEnabled = (entry: MultiplierEntry): boolean => {
  const { copyTradeStatus, status } = accountOfEntry(entry);
  if ((copyTradeStatus ?? null) !== null) return isOn(copyTradeStatus) || String(copyTradeStatus) === 'true';
  return (status ?? null) === null || isOn(status) || status === 'active';
};

export const enabledFamilyEntries = (entries: readonly MultiplierEntry[]): MultiplierEntry[] => {
  const primary = primaryEntry(entries);
  return entries.filter((entry) => entry !== primary && isEnabled(entry));
};

const positive = (value: unknown): number => Math.max(Number(value) || 0, 0);

/** The margin that the entry brings along; 0 when it has none. */
export const storedMargin = (entry: MultiplierEntry): number =>
  positive(entry.margins?.total || accountOfEntry(entry).margins?.total || entry.total_margin);

/** The margin that the entry brings along, else the one by the account's cached funds. */
export const entryMargin = (cache: QueryClient, entry: MultiplierEntry): number =>
  storedMargin(entry) || positive(getMargins(cache, accountOfEntry(entry)).total);
