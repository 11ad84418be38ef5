import {
  ExpiringInstrumentOptions,
  InstrumentFreezeQty,
  InstrumentLotSize,
  originalInstrumentIntervals,
  tradesAtBse,
} from '../../src/model';

/** An index or a share with options. */
export interface Underlying {
  name: string;
  exchange: 'NSE' | 'BSE';
  lotSize: number;
  /** The largest quantity of one order. */
  freezeQuantity: number;
  /** Points between two strikes. */
  interval: number;
  /** Day of the week on which its contracts end; Sunday is 0. */
  expiryWeekday: number;
  /** Time of day that the contract list gives its expiries. */
  expiryTime: string;
  /** Without weekly contracts, all end in the last week of a month. */
  hasWeeklies: boolean;
}

const weekly = ['NIFTY', 'BANKNIFTY', 'SENSEX'];

export const underlyings = [...new Set([...weekly, ...ExpiringInstrumentOptions])].map(
  (name): Underlying => ({
    name,
    lotSize: InstrumentLotSize[name]!,
    freezeQuantity: InstrumentFreezeQty[name]!,
    interval: originalInstrumentIntervals[name]!,
    hasWeeklies: weekly.includes(name),
    ...(tradesAtBse(name)
      ? { exchange: 'BSE', expiryWeekday: 4, expiryTime: '00:00:00' }
      : { exchange: 'NSE', expiryWeekday: 2, expiryTime: '14:30:00' }),
  }),
);

/** Everything whose own value the market moves, and where it stands at the start. */
export const spotsAtStart: Record<string, number> = {
  NIFTY: 24_500,
  BANKNIFTY: 55_000,
  FINNIFTY: 26_000,
  MIDCPNIFTY: 13_000,
  SENSEX: 80_000,
  BANKEX: 62_000,
  RELIANCE: 1_400,
  HDFCBANK: 1_950,
  ADANIPORTS: 1_350,
  DIXON: 16_500,
  HAL: 4_800,
  VIX: 12.5,
};
