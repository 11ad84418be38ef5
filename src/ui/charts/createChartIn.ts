import type { Theme } from '@mui/material/styles';
import {
  type ChartOptions,
  CrosshairMode,
  createChart,
  type DeepPartial,
  type IChartApi,
} from 'lightweight-charts';

const SIZE_WHEN_UNKNOWN = { width: 900, height: 500 };

/** A chart in the theme's colours that fills the box and follows its size. `onResize` comes a frame after a change. */
export const createChartIn = (
  box: HTMLElement,
  { palette, typography }: Theme,
  options: DeepPartial<ChartOptions>,
  onResize?: (width: number) => void,
): { chart: IChartApi; remove: () => void } => {
  const chart = createChart(box, {
    width: box.clientWidth || SIZE_WHEN_UNKNOWN.width,
    height: box.clientHeight || SIZE_WHEN_UNKNOWN.height,
    layout: {
      background: { color: palette.background.paper },
      textColor: palette.text.primary,
      fontFamily: typography.fontFamily,
    },
    crosshair: { mode: CrosshairMode.Normal },
    ...options,
  });

  // The box may lie in a child window, which has frames of its own.
  const view = box.ownerDocument.defaultView ?? window;
  let frame = 0;
  const observer = new view.ResizeObserver(([entry]) => {
    const width = Math.floor(entry!.contentRect.width);
    const height = Math.floor(entry!.contentRect.height) || SIZE_WHEN_UNKNOWN.height;
    if (width === 0) return;
    view.cancelAnimationFrame(frame);
    frame = view.requestAnimationFrame(() => {
      chart.resize(width, height, true);
      onResize?.(width);
    });
  });
  observer.observe(box);

  const remove = () => {
    observer.disconnect();
    view.cancelAnimationFrame(frame);
    chart.remove();
  };
  return { chart, remove };
};
