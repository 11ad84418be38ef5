/** `x` and `y` are pixels within the chart, `time` is in seconds. */
export interface MeasurePoint {
  x: number;
  y: number;
  time: number;
  price: number;
}

export interface ChartMeasure {
  start: MeasurePoint;
  current: MeasurePoint;
  /** The mouse has been released, and the measure stays. */
  isPinned: boolean;
}

/** Where the pointer is, and what can be read there. */
export type Pointed = Pick<MeasurePoint, 'x' | 'y'> & Partial<MeasurePoint>;

/** A press that has moved no further than this was a click. */
const CLICK_PIXELS = 3;

export const startChartMeasure = (
  measure: ChartMeasure | undefined,
  { x, y, time, price }: Pointed,
): ChartMeasure | undefined => {
  if (measure?.isPinned || time === undefined || price === undefined) return undefined;
  const start = { x, y, time, price };
  return { start, current: start, isPinned: false };
};

export const moveChartMeasure = (measure: ChartMeasure | undefined, { x, y, time, price }: Pointed) => {
  if (!measure || measure.isPinned) return measure;
  return {
    ...measure,
    current: { x, y, time: time ?? measure.start.time, price: price ?? measure.current.price },
  };
};

export const releaseChartMeasure = (measure: ChartMeasure | undefined): ChartMeasure | undefined => {
  if (!measure) return undefined;
  const { start, current } = measure;
  const pixels = Math.max(Math.abs(current.x - start.x), Math.abs(current.y - start.y));
  return pixels > CLICK_PIXELS ? { ...measure, isPinned: true } : undefined;
};

/** The two lines of a measure's label: "+12.50 (+5.00%)" and "90 bars (1.5h)". */
export const describeMeasure = ({ start, current }: ChartMeasure, barSeconds: number): [string, string] => {
  const change = current.price - start.price;
  const percent = start.price === 0 ? 0 : (change / Math.abs(start.price)) * 100;
  const signed = (value: number) => `${value >= 0 ? '+' : ''}${value.toFixed(2)}`;
  const seconds = Math.abs(current.time - start.time);
  const bars = Math.max(1, Math.round(seconds / barSeconds));
  const span = seconds >= 3600 ? `${(seconds / 3600).toFixed(1)}h` : `${Math.round(seconds / 60)}m`;
  return [`${signed(change)} (${signed(percent)}%)`, `${bars} ${bars === 1 ? 'bar' : 'bars'} (${span})`];
};
