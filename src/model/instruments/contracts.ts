import { now } from '../clock';
import type { ContractExpiration, ContractExpirations, TradingSymbol } from '../records';
import { formatDate, parseExpiryDate, readSymbol } from './symbols';
import { stocks } from './underlyings';

const listed = (lotSize: string, freezeQty: string, time: string, days: string[]): ContractExpiration[] =>
  days.map((day) => ({ expiry: `${day}T${time}`, LotSize: lotSize, FreezeQty: freezeQty }));

const niftyDefaultExpirations = listed('65', '1801', '14:30:00', [
  '2026-08-11',
  '2026-08-18',
  '2026-08-25',
  '2026-09-01',
  '2026-09-08',
  '2026-09-29',
  '2026-10-27',
  '2026-12-29',
  '2027-03-30',
  '2027-06-29',
  '2027-12-28',
  '2028-06-27',
  '2028-12-26',
  '2029-06-26',
  '2029-12-24',
  '2030-06-25',
  '2030-12-31',
  '2031-06-24',
]);

const sensexDefaultExpirations = listed('20', '1000', '00:00:00', [
  '2026-08-13',
  '2026-08-20',
  '2026-08-27',
  '2026-09-03',
  '2026-09-10',
  '2026-09-17',
  '2026-09-24',
  '2026-10-29',
  '2026-12-31',
  '2027-03-25',
  '2027-06-24',
  '2027-12-30',
  '2028-06-29',
  '2028-12-28',
  '2029-06-28',
  '2029-12-27',
  '2030-06-27',
  '2030-12-26',
  '2031-06-26',
]);

/** The contracts that the program uses while it has no contract file. */
export const defaultContractExpirations: ContractExpirations = {
  NIFTY: niftyDefaultExpirations,
  SENSEX: sensexDefaultExpirations,
};

/** A contract lives to the end of its last day, whatever time its expiry carries. */
export const endOfLastDay = (contract: ContractExpiration): Date => {
  const end = new Date(contract.expiry);
  end.setHours(23, 59, 59, 999);
  return end;
};

/** When each expiry ends, kept because each tick asks for all positions, and these share a few expiries. */
const ends = new Map<string, number>();

const endOf = (expiry: string): number => {
  const known = ends.get(expiry);
  if (known !== undefined) return known;
  const day = parseExpiryDate(expiry);
  const end = day === null ? Number.POSITIVE_INFINITY : new Date(day).setHours(24, 0, 0, 0);
  ends.set(expiry, end);
  return end;
};

/** Whether an option, or its contract ("NIFTY 28AUG2025"), is over: from the day after the expiry on. */
export const hasExpired = (symbol: TradingSymbol = ''): boolean => now() >= endOf(readSymbol(symbol).expiry);

/** Whether an option has expired and has left the list of contracts, so that it cannot be traded any more. */
export const isPastTrading = (contracts: ContractExpirations | undefined, symbol: TradingSymbol): boolean => {
  if (!hasExpired(symbol)) return false;
  const { underlying, expiry } = readSymbol(symbol);
  const listed = contracts?.[underlying] ?? [];
  return listed.length > 0 && listed.every((contract) => formatDate(contract.expiry) !== formatDate(expiry));
};

/** Drops the contracts that have expired. An underlying without live contracts keeps an empty list. */
export const filterExpiredContracts = (contracts?: ContractExpirations | null): ContractExpirations => {
  const present = now();
  const source = contracts && Object.keys(contracts).length > 0 ? contracts : defaultContractExpirations;
  return Object.fromEntries(
    Object.entries(source).map(([underlying, list]) => [
      underlying,
      list.filter((contract) => endOfLastDay(contract).getTime() >= present),
    ]),
  );
};

/** A listed size in units; 0 where it is missing or not a positive whole number. */
const sizeOf = (listed: number | string): number => {
  const units = Number(listed);
  return Number.isInteger(units) && units > 0 ? units : 0;
};

/** Lot size, freeze quantity in whole lots and expiry of one contract; of the first one when none is named. */
export const getInstrumentDetails = (
  contracts: ContractExpirations | null | undefined,
  underlying: string,
  expiry?: string | null,
): { LotSize: number; FreezeQty: number; expiry: string } => {
  const list = contracts?.[underlying] ?? [];
  const [first] = list;
  if (!first) return { LotSize: 0, FreezeQty: 0, expiry: '' };

  const day = expiry && formatDate(expiry);
  const contract = (day && list.find((each) => formatDate(each.expiry) === day)) || first;
  const LotSize = sizeOf(contract.LotSize) || sizeOf(first.LotSize);
  const freeze = sizeOf(contract.FreezeQty) || sizeOf(first.FreezeQty);
  return {
    LotSize,
    FreezeQty: LotSize ? Math.floor(freeze / LotSize) * LotSize : 0,
    expiry: contract.expiry || first.expiry,
  };
};

interface NearestContract extends ContractExpiration {
  /** The underlying. */
  key: string;
  /** End of the contract's last day. */
  date: Date;
}

/** When contracts end on the same day, the underlying that stands first here is taken. */
const preferred = ['NIFTY', 'SENSEX', 'BANKNIFTY'];

const isPreferredTo = (newcomer: string, kept: string): boolean => {
  const place = preferred.indexOf(newcomer);
  const keptPlace = preferred.indexOf(kept);
  return place >= 0 && (keptPlace < 0 || place < keptPlace);
};

/** The index contract that ends next; null when there is none. */
export const getNearestExpiryKey = (
  contracts: ContractExpirations | null | undefined,
): NearestContract | null => {
  const present = now();
  let nearest: NearestContract | null = null;
  for (const [key, list] of Object.entries(contracts ?? {})) {
    if (stocks.includes(key)) continue;
    for (const contract of list) {
      const date = endOfLastDay(contract);
      if (!(date.getTime() >= present)) continue;
      const lead = nearest ? nearest.date.getTime() - date.getTime() : 1;
      if (lead > 0 || (lead === 0 && nearest && isPreferredTo(key, nearest.key))) {
        nearest = { ...contract, key, date };
      }
    }
  }
  return nearest;
};

/** The contracts in the order in which they expire. */
export const byExpiry = <Contract extends { expiry: string }>(
  contracts: readonly Contract[] = [],
): Contract[] =>
  contracts.toSorted((one, other) => new Date(one.expiry).getTime() - new Date(other.expiry).getTime());
