import {
  createSeriesMarkers,
  type IChartApi,
  type ISeriesApi,
  type ISeriesMarkersPluginApi,
  LastPriceAnimationMode,
  LineSeries,
  type LineSeriesPartialOptions,
  LineStyle,
  type SeriesMarker,
  type Time,
} from 'lightweight-charts';
import type { ThemeMode } from '../../../model';
import type { SeriesVisibility, StraddleChartPoint } from '../../records';
import { shiftMarker, shiftMarkers } from './chartPoints';
import { colourOf, hasLeftScale } from './series';

const lineOptions = {
  straddle: { title: 'ATM Straddle', priceScaleId: 'right' },
  spot: { title: 'Spot Price', priceScaleId: 'left' },
  synthetic: { title: 'Synthetic Fut', priceScaleId: 'left', lineStyle: LineStyle.Dashed },
  atmPercent: {
    title: 'ATM %',
    priceScaleId: 'atmPercent',
    priceFormat: { type: 'custom', minMove: 0.01, formatter: (value: number) => `${value.toFixed(2)}%` },
  },
} satisfies Record<string, LineSeriesPartialOptions>;

type LineName = keyof typeof lineOptions;
const lineNames = Object.keys(lineOptions) as LineName[];

/** An unknown price leaves a gap: before the market opens there is a spot, but no straddle. */
const lineData = (point: StraddleChartPoint, name: LineName) => ({
  time: point.time as Time,
  value: point[name] || undefined,
});

/** A fault of the library in one line must not take the others, or the window, with it. */
const attempt = (draw: () => void): void => {
  try {
    draw();
  } catch (failure) {
    console.warn('A series of the straddle chart could not be drawn:', failure);
  }
};

/** The lines and the markers of one chart. */
export class StraddleLines {
  readonly #chart: IChartApi;
  readonly #mode: ThemeMode;
  readonly #lines = new Map<LineName, ISeriesApi<'Line'>>();
  /** The markers sit on the straddle line, and exist only while they are shown. */
  #markers?: ISeriesMarkersPluginApi<Time>;

  constructor(chart: IChartApi, mode: ThemeMode) {
    this.#chart = chart;
    this.#mode = mode;
  }

  /** The line on whose scale the measuring tool reads its prices. */
  get first(): ISeriesApi<'Line'> | undefined {
    return lineNames.map((name) => this.#lines.get(name)).find(Boolean);
  }

  /** Adds and removes lines. Lines that stay get the points only if `areNew` says that the points have changed. */
  apply(
    points: readonly StraddleChartPoint[],
    visible: SeriesVisibility,
    { areNew }: { areNew: boolean },
  ): void {
    this.#chart.applyOptions({
      leftPriceScale: { visible: hasLeftScale(visible) },
      rightPriceScale: { visible: visible.straddle },
    });
    attempt(() => this.#markers?.detach());
    this.#markers = undefined;
    for (const name of lineNames) {
      if (!visible[name]) attempt(() => this.#remove(name));
      else if (areNew || !this.#lines.has(name))
        attempt(() => this.#line(name).setData(points.map((point) => lineData(point, name))));
    }
    const straddle = this.#lines.get('straddle');
    if (!straddle || !visible.atmShift) return;
    attempt(() => {
      this.#markers = createSeriesMarkers(straddle, shiftMarkers(points) as SeriesMarker<Time>[]);
    });
  }

  /** Moves the last point, or adds one behind the point `before`. */
  update(point: StraddleChartPoint, before?: StraddleChartPoint): void {
    for (const [name, line] of this.#lines) attempt(() => line.update(lineData(point, name)));
    const marker = shiftMarker(point, before) as SeriesMarker<Time> | undefined;
    if (marker) attempt(() => this.#markers?.setMarkers([...this.#markers.markers(), marker]));
  }

  #line(name: LineName): ISeriesApi<'Line'> {
    const present = this.#lines.get(name);
    if (present) return present;
    const color = colourOf(name, this.#mode);
    const line = this.#chart.addSeries(LineSeries, {
      ...lineOptions[name],
      color,
      lineWidth: 2,
      priceLineWidth: 1,
      priceLineColor: color,
      lastPriceAnimation: LastPriceAnimationMode.Disabled,
    });
    this.#lines.set(name, line);
    if (name === 'atmPercent') line.priceScale().applyOptions({ scaleMargins: { top: 0.15, bottom: 0.15 } });
    return line;
  }

  #remove(name: LineName): void {
    const line = this.#lines.get(name);
    this.#lines.delete(name);
    if (line) this.#chart.removeSeries(line);
  }
}
