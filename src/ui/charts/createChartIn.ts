import type { Theme } from '@mui/material/styles';
import { type ChartOptions, CrosshairMode, createChart, type DeepPartial } from 'lightweight-charts';

const sizeOf = (box: HTMLElement) => ({ width: box.clientWidth || 900, height: box.clientHeight || 500 });

/** A chart in the theme's colours that fills the box and follows its size. `onResize` comes a frame after a change. */
export const createChartIn = (
  box: HTMLElement,
  { palette, typography }: Theme,
  options: DeepPartial<ChartOptions>,
  onResize?: (size: { width: number; height: number }) => void,
) => {
  let size = sizeOf(box);
  const chart = createChart(box, {
    ...size,
    layout: {
      background: { color: palette.background.paper },
      textColor: palette.text.primary,
      fontFamily: typography.fontFamily,
    },
    crosshair: { mode: CrosshairMode.Normal },
    ...options,
  });

  /** The chart library paints at once only for a new size. Its own height is always even, so an odd one is new. */
  const paintNow = () => chart.resize(size.width, size.height | 1, true);

  /** Paints before the screenshot, which never returns while a change of the time scale waits to be painted. */
  const picture = (): HTMLCanvasElement => {
    paintNow();
    return chart.takeScreenshot();
  };

  // The box may lie in a child window, which has frames of its own.
  const view = box.ownerDocument.defaultView ?? window;
  let frame = 0;
  const observer = new view.ResizeObserver(() => {
    if (box.clientWidth === 0) return;
    view.cancelAnimationFrame(frame);
    frame = view.requestAnimationFrame(() => {
      size = sizeOf(box);
      paintNow();
      onResize?.(size);
    });
  });
  observer.observe(box);

  const remove = () => {
    observer.disconnect();
    view.cancelAnimationFrame(frame);
    chart.remove();
  };
  return { chart, paintNow, picture, remove };
};
