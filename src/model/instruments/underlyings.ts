/** What the exchanges lay down for each underlying, and what the user may change of that. */

export const stocks = ['RELIANCE', 'HDFCBANK', 'ADANIPORTS', 'DIXON', 'HAL'];

/** Every underlying whose options can be traded: the indices, then the stocks. */
export const ExpiringInstrumentOptions = [
  'NIFTY',
  'BANKNIFTY',
  'FINNIFTY',
  'MIDCPNIFTY',
  'SENSEX',
  'BANKEX',
  ...stocks,
];

/** Lot sizes for the default quantity alone. An order takes its lot size from the contract. */
export const InstrumentLotSize: Record<string, number> = {
  BANKEX: 30,
  FINNIFTY: 65,
  NIFTY: 65,
  BANKNIFTY: 30,
  SENSEX: 20,
  MIDCPNIFTY: 120,
  RELIANCE: 500,
  HDFCBANK: 550,
  ADANIPORTS: 475,
  DIXON: 50,
  HAL: 150,
};

/** Points between two listed strikes. */
export const originalInstrumentIntervals: Readonly<Record<string, number>> = {
  NIFTY: 50,
  BANKNIFTY: 100,
  FINNIFTY: 50,
  MIDCPNIFTY: 25,
  SENSEX: 100,
  BANKEX: 100,
  RELIANCE: 10,
  HDFCBANK: 5,
  ADANIPORTS: 20,
  DIXON: 100,
  HAL: 50,
};

/** Points between the strikes that the program shows and moves by. At a login, the user's own settings replace them. */
export const InstrumentIntervals: Record<string, number> = { ...originalInstrumentIntervals };

/** The user's setting that overrides the interval. */
export const instrumentKeyMap = {
  NIFTY: 'nifty_interval',
  SENSEX: 'sensex_interval',
  BANKNIFTY: 'bankNifty_interval',
} as const;

/**
 * Largest quantity of one order, for contracts that do not state it. For stocks it is forty lots, which is below the
 * exchange's own limits.
 */
export const InstrumentFreezeQty: Record<string, number> = {
  NIFTY: 1800,
  BANKNIFTY: 600,
  FINNIFTY: 1200,
  MIDCPNIFTY: 2800,
  SENSEX: 1000,
  BANKEX: 900,
  RELIANCE: 20_000,
  HDFCBANK: 22_000,
  ADANIPORTS: 19_000,
  DIXON: 2_000,
  HAL: 6_000,
};

export const tradesAtBse = (underlying: string): boolean =>
  underlying === 'SENSEX' || underlying === 'BANKEX';

const byExchange = (nse: number, bse: number): Record<string, number> =>
  Object.fromEntries(ExpiringInstrumentOptions.map((name) => [name, tradesAtBse(name) ? bse : nse]));

/** XTS segment numbers of the underlying itself and of its options. */
export const InstrumentSegment = byExchange(1, 11);
export const OptionInstrumentSegment = byExchange(2, 12);

/** The positions screen starts with every underlying shown. */
export const defaultFilters: Record<string, boolean> = Object.fromEntries(
  ExpiringInstrumentOptions.map((name) => [name, true]),
);

/** Prices are multiples of this many rupees. */
export const DEFAULT_TICK_SIZE = 0.05;
