import { useTheme } from '@mui/material/styles';
import { useQueryClient } from '@tanstack/react-query';
import { useEffectEvent, useRef, useState } from 'react';
import type { IndexMetricsSample } from '../../../model';
import { useWhenChanged } from '../../../model/page';
import { parseTimeframeSeconds } from '../../intervals';
import type { SeriesVisibility, StraddleChartPoint } from '../../records';
import { useToday } from '../../useToday';
import { bucketIndexMetrics, type ChartPoints, pointOf } from './chartPoints';
import { type Crosshair, createStraddleChart, type StraddleDrawing } from './createStraddleChart';
import { syncStraddleChartHistory } from './syncStraddleChartHistory';

export type Hover = Crosshair & { point: StraddleChartPoint };

/** Keeps the drawing in `box` up to date with an index's day. Live samples go straight into it, without React. */
export const useStraddleDrawing = (symbol: string, timeframe: string, visible: SeriesVisibility) => {
  const cache = useQueryClient();
  const theme = useTheme();
  const today = useToday();
  const box = useRef<HTMLDivElement>(null);
  const drawing = useRef<StraddleDrawing>(null);
  const points = useRef<ChartPoints>({ list: [], map: new Map() });
  const [size, setSize] = useState<{ width: number; height: number }>();
  const [hover, setHover] = useState<Hover>();
  const [isLoading, setIsLoading] = useState(true);

  const applyStraddleSeries = useEffectEvent((areNew: boolean) =>
    drawing.current?.lines.apply(points.current.list, visible, { areNew }),
  );

  const updateStraddleSeries = (sample: IndexMetricsSample) => {
    const { list, map } = points.current;
    const point = pointOf(sample, parseTimeframeSeconds(timeframe));
    const last = list.at(-1);
    const isNew = last?.time !== point.time;
    map.set(point.time, point);
    list[isNew ? list.length : list.length - 1] = point;
    drawing.current?.lines.update(point, isNew ? last : undefined);
  };

  useWhenChanged([theme], () => {
    drawing.current = createStraddleChart(box.current!, theme, {
      onResize: setSize,
      onCrosshair: (crosshair) => {
        const point = crosshair && points.current.map.get(crosshair.time);
        setHover(point && { ...crosshair, point });
      },
    });
    return drawing.current.remove;
  });
  useWhenChanged([theme, visible], () => applyStraddleSeries(false));
  useWhenChanged([today, symbol, timeframe], () => {
    setIsLoading(true);
    return syncStraddleChartHistory(cache, today, symbol, {
      onDay: (samples) => {
        points.current = bucketIndexMetrics(samples, timeframe);
        applyStraddleSeries(true);
        drawing.current?.resetView();
      },
      onSample: updateStraddleSeries,
      onLoaded: () => setIsLoading(false),
    });
  });

  return { box, drawing, size, hover, isLoading };
};
