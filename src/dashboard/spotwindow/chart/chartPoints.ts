import { type IndexMetricsSample, inPaise } from '../../../model';
import { bucketOf } from '../../../ui/charts/page';
import { parseTimeframeSeconds } from '../../intervals';
import type { StraddleChartPoint } from '../../records';
import { SERIES_COLORS } from './series';

export interface ChartPoints {
  /** In the order of time. */
  list: StraddleChartPoint[];
  map: Map<number, StraddleChartPoint>;
}

export const pointOf = (sample: IndexMetricsSample, seconds: number): StraddleChartPoint => {
  const straddle = sample.atmStraddle || 0;
  const spot = sample.spotPrice || 0;
  return {
    time: bucketOf(sample.timestamp, seconds),
    straddle,
    atmPercent: straddle > 0 && spot > 0 ? inPaise((straddle / spot) * 100) : 0,
    atmStrike: sample.atmStrike || 0,
    ceQuote: sample.ceQuote,
    peQuote: sample.peQuote,
    synthetic: sample.syntheticPrice || spot,
    spot,
  };
};

/** Turns samples into one point for each bucket, made of the bucket's last sample. */
export const bucketIndexMetrics = (
  samples: readonly IndexMetricsSample[] | undefined,
  timeframe: string,
): ChartPoints => {
  const seconds = parseTimeframeSeconds(timeframe);
  const points = (samples ?? [])
    .filter(({ timestamp }) => timestamp)
    .map((sample) => pointOf(sample, seconds));
  const map = new Map(points.map((point) => [point.time, point]));
  return { list: [...map.values()].sort((one, other) => one.time - other.time), map };
};

/** The mark of a point at which the ATM strike has moved. */
export const shiftMarker = (
  { time, atmStrike }: StraddleChartPoint,
  before: StraddleChartPoint | undefined,
) => {
  if (!before?.atmStrike || !atmStrike || before.atmStrike === atmStrike) return undefined;
  const color = atmStrike > before.atmStrike ? SERIES_COLORS.atmShiftUp : SERIES_COLORS.atmShiftDown;
  return { time, text: String(atmStrike), color, position: 'inBar', shape: 'circle', size: 0.6 } as const;
};

export const shiftMarkers = (list: readonly StraddleChartPoint[]) =>
  list.flatMap((point, place) => shiftMarker(point, list[place - 1]) ?? []);
