import { alpha, type Theme } from '@mui/material/styles';
import {
  BaselineSeries,
  type BusinessDay,
  type IPriceLine,
  type ISeriesApi,
  LineStyle,
  type SingleValueData,
  type Time,
} from 'lightweight-charts';
import { formatIST, type MtmPoint, toEpochSeconds } from '../../model';
import { green, red } from '../theme/colours';
import { createChartIn } from './createChartIn';
import type { MtmBucket, MtmSeries } from './mtmSeries';

export interface MtmDrawing {
  /** Replaces what is drawn. The view stays where it is: at the newest point, unless the user has moved it. */
  show(series: MtmSeries): void;
  /** Adds points that are newer than all before them to the series that is shown. */
  add(points: readonly MtmPoint[]): void;
  picture(): HTMLCanvasElement;
  remove(): void;
}

const formatTime = (time: Time): string => formatIST(toEpochSeconds(time as number | BusinessDay));

/** Gives the function that moves the dashed line to an extreme, or takes it away. */
const extremeLine = (curve: ISeriesApi<'Baseline'>, name: string, color: string) => {
  let line: IPriceLine | undefined;
  let marked: MtmBucket | undefined;
  return (extreme: MtmBucket | undefined): void => {
    if (extreme === marked) return;
    marked = extreme;
    if (line) curve.removePriceLine(line);
    line =
      extreme &&
      curve.createPriceLine({
        price: extreme.value,
        title: `${name} (${formatIST(extreme.time)})`,
        color,
        lineWidth: 2,
        lineStyle: LineStyle.Dashed,
        axisLabelVisible: true,
      });
  };
};

/** Draws an MTM into the box: profit above the zero line, loss below it, and lines at the high and the low. */
export const drawMtm = (box: HTMLElement, theme: Theme): MtmDrawing => {
  const [profit, loss] = [green.E1(theme.palette.mode), red.E1(theme.palette.mode)];
  const { chart, paintNow, picture, remove } = createChartIn(box, theme, {
    grid: { vertLines: { visible: false }, horzLines: { visible: false } },
    timeScale: {
      timeVisible: true,
      secondsVisible: true,
      // Room for the titles of the two lines, which would cover the newest points.
      rightOffsetPixels: 124,
      tickMarkFormatter: formatTime,
      tickMarkMaxCharacterLength: formatIST(0).length,
    },
    localization: { timeFormatter: formatTime },
  });
  const curve = chart.addSeries(BaselineSeries, {
    baseValue: { type: 'price', price: 0 },
    lineWidth: 2,
    topLineColor: profit,
    topFillColor1: alpha(profit, 0.3),
    topFillColor2: alpha(profit, 0.05),
    bottomLineColor: loss,
    bottomFillColor1: alpha(loss, 0.05),
    bottomFillColor2: alpha(loss, 0.3),
  });
  const markHigh = extremeLine(curve, 'High', profit);
  const markLow = extremeLine(curve, 'Low', loss);
  let shown: MtmSeries | undefined;

  const finish = () => {
    markHigh(shown?.high);
    markLow(shown?.low);
    // The library paints in the page's frames, which stop while the page is hidden behind its child window.
    if (document.hidden && box.ownerDocument !== document) paintNow();
  };
  return {
    show: (series) => {
      shown = series;
      curve.setData(series.buckets as SingleValueData[]);
      finish();
    },
    add: (points) => {
      if (!shown) return;
      for (const point of points) curve.update(shown.add(point) as SingleValueData);
      finish();
    },
    picture,
    remove,
  };
};
