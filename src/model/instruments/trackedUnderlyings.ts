/** The underlyings whose ATM picture is kept, whatever is selected. */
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
