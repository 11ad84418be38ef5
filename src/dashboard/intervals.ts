const SECONDS_OF_UNIT = new Map([
  ['second', 1],
  ['minute', 60],
  ['hour', 3600],
]);

/** "5 minutes" as its count and the seconds of its unit. */
const read = (text: string) => {
  const [count = '', unit = ''] = text.split(' ');
  return { count: Number.parseInt(count, 10), unit: SECONDS_OF_UNIT.get(unit.replace(/s$/, '')) };
};

/** The seconds of an interval of the MTM chart. */
export const parseIntervalSeconds = (text: string): number => {
  const { count, unit } = read(text);
  return unit ? count * unit : 1;
};

/** The seconds of a timeframe of the straddle chart. */
export const parseTimeframeSeconds = (text: string): number => {
  const { count, unit } = read(text);
  return unit ? (count || 1) * unit : 60;
};
