import { alpha, type Theme } from '@mui/material/styles';
import type { Time } from 'lightweight-charts';
import { createChartIn } from '../../../ui/charts/page';
import { formatChartTimeIst } from './chartFormats';
import type { MeasurePoint } from './measure';
import { StraddleLines } from './StraddleLines';

/** Where the crosshair stands: pixels within the chart, and its time. */
export type Crosshair = Omit<MeasurePoint, 'price'>;

interface Listeners {
  onResize: (size: { width: number; height: number }) => void;
  onCrosshair: (crosshair: Crosshair | undefined) => void;
}

/** Free bars behind the newest one for each pixel of width: the titles of the lines would cover it. */
const FREE_BARS_A_PIXEL = 1 / 60;

const formatTime = (time: Time) => formatChartTimeIst(time as number);

/** The drawing of a straddle chart in its box, and what can be done with its view. */
export const createStraddleChart = (box: HTMLElement, theme: Theme, { onResize, onCrosshair }: Listeners) => {
  const { divider: borderColor, text, mode } = theme.palette;
  const priceScale = {
    borderVisible: true,
    borderColor,
    autoScale: true,
    scaleMargins: { top: 0.1, bottom: 0.1 },
  };
  const { chart, picture, remove } = createChartIn(
    box,
    theme,
    {
      leftPriceScale: priceScale,
      rightPriceScale: priceScale,
      timeScale: {
        borderColor,
        timeVisible: true,
        secondsVisible: false,
        minimumHeight: 28,
        tickMarkFormatter: formatTime,
      },
      localization: { timeFormatter: formatTime },
      grid: { vertLines: { visible: false }, horzLines: { color: alpha(text.primary, 0.07) } },
    },
    (size) => {
      resetView();
      onResize(size);
    },
  );
  const lines = new StraddleLines(chart, mode);
  const timeScale = chart.timeScale();
  /** The library counts pixels from the right edge of this scale. */
  const leftScaleWidth = () => chart.priceScale('left').width();

  const resetView = (): void => {
    timeScale.resetTimeScale();
    timeScale.scrollToPosition(box.clientWidth * FREE_BARS_A_PIXEL, false);
  };

  chart.subscribeCrosshairMove(({ point, time }) =>
    onCrosshair(
      point && time ? { x: point.x + leftScaleWidth(), y: point.y, time: time as number } : undefined,
    ),
  );

  return {
    lines,
    resetView,
    /** Moves both ends of the view outward by a share of its width; inward when that is below 0. */
    widenView: (share: number): void => {
      const range = timeScale.getVisibleLogicalRange();
      if (!range) return;
      const step = (range.to - range.from) * share;
      timeScale.setVisibleLogicalRange({ from: range.from - step, to: range.to + step });
    },
    /** Time and price under a pixel, as far as they can be read there. */
    readAt: (x: number, y: number): Partial<Pick<MeasurePoint, 'time' | 'price'>> => ({
      time: (timeScale.coordinateToTime(x - leftScaleWidth()) as number | null) ?? undefined,
      price: lines.first?.coordinateToPrice(y) ?? undefined,
    }),
    picture,
    remove,
  };
};

export type StraddleDrawing = ReturnType<typeof createStraddleChart>;
