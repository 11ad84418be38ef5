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
