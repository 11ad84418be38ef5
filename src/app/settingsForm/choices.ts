/** One entry of a pick-list: the value that is stored and the text that is shown. */
export interface Choice {
  value: string | number;
  text: string;
  /** Stands above this entry and names those below it. */
  heading?: string;
}

const texts = (...values: string[]): Choice[] => values.map((text) => ({ value: text, text }));

const points = (...values: number[]): Choice[] => values.map((value) => ({ value, text: String(value) }));

const steps = (from: number, to: number): number[] =>
  Array.from({ length: to - from + 1 }, (_, step) => from + step);

export const positionFilters: Choice[] = [
  { value: '1', text: 'Net Wise' },
  { value: '0', text: 'Day Wise' },
];
export const timesInForce = texts('Day', 'IOC');
export const orderTypes = texts('Market', 'Market Protection', 'Market Limit');
export const roundings: Choice[] = [
  { value: '0', text: 'Lower' },
  { value: '1', text: 'Upper' },
];

export const hedgeRoundings = points(100, 200, 300, 400, 500, 1000);
export const niftyIntervals = points(100, 150, 200, 250, 500, 1000);
export const indexIntervals = points(100, 200, 300, 400, 500, 1000);

export const moveOffsets: Choice[] = steps(-20, 20)
  .filter((strikes) => strikes !== 0)
  .map((value) => ({ value, text: `Strike +${value < 0 ? 'ITM' : 'OTM'}${Math.abs(value)}` }));

const strikeLimitText = (strikes: number): string => {
  if (strikes === 0) return 'ATM';
  return strikes < 0 ? `ITM-${-strikes}` : `OTM+${strikes}`;
};
export const strikeLimits: Choice[] = steps(-20, 20).map((value) => ({
  value,
  text: strikeLimitText(value),
}));

export const limitUnits = texts('Points', 'Percentage');
export const stopLossModes = [
  { value: 'Static Stoploss', text: 'Static Stoploss' },
  { value: 'Trailing Stoploss', text: 'Trailing Stoploss' },
] as const;

export const fractions: Choice[] = [
  { value: '1', text: '1', heading: 'Fraction' },
  ...texts('9/10', '3/4', '1/2', '1/4', 'M'),
];
export const actions: Choice[] = [
  { value: 'E', text: 'Exit' },
  { value: 'A', text: 'Add' },
  { value: 'Away1', text: 'Away', heading: 'Move' },
  { value: 'Close1', text: 'Close' },
  ...texts('Away2', 'Close2', 'Away3', 'Close3'),
];
