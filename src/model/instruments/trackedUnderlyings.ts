/** The underlyings whose ATM values are always kept, whichever one is selected. */
export const ATM_TRACKED_SYMBOLS = [
  'NIFTY',
  'BANKNIFTY',
  'FINNIFTY',
  'MIDCPNIFTY',
  'BANKEX',
  'SENSEX',
  'RELIANCE',
  'HDFCBANK',
  'ADANIPORTS',
  'DIXON',
  'HAL',
] as const;

/** The indices whose day is recorded minute by minute. */
export const METRICS_SYMBOLS = ['NIFTY', 'BANKNIFTY', 'SENSEX'] as const;
