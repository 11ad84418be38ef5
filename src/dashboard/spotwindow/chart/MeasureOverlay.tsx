import { useTheme } from '@mui/material/styles';
import { type ChartMeasure, describeMeasure } from './measure';

const LABEL = { width: 160, height: 54 };
const GAP = 12;

interface MeasureOverlayProps {
  measure: ChartMeasure;
  barSeconds: number;
  /** The size of the chart. */
  size: { width: number; height: number };
}

export const MeasureOverlay = ({ measure, barSeconds, size }: MeasureOverlayProps) => {
  const { palette } = useTheme();
  const { start, current } = measure;
  const colour = current.price >= start.price ? '#26a69a' : '#ef5350';
  const [change, span] = describeMeasure(measure, barSeconds);
  const fitsRight = current.x + GAP + LABEL.width <= size.width;
  const left = fitsRight ? current.x + GAP : Math.max(0, current.x - GAP - LABEL.width);
  const top = Math.max(10, Math.min(current.y - LABEL.height / 2, size.height - 30 - LABEL.height));
  return (
    <svg
      role="img"
      aria-label="Measure"
      {...size}
      style={{ position: 'absolute', zIndex: 4, pointerEvents: 'none' }}
    >
      <g stroke={colour} strokeWidth={1.5} fill={colour}>
        <rect
          x={Math.min(start.x, current.x)}
          y={Math.min(start.y, current.y)}
          width={Math.max(2, Math.abs(current.x - start.x))}
          height={Math.max(2, Math.abs(current.y - start.y))}
          fillOpacity={0.18}
          strokeDasharray="4 2"
        />
        <line x1={start.x} y1={start.y} x2={current.x} y2={current.y} />
        <circle cx={start.x} cy={start.y} r={4} stroke="none" />
        <circle cx={current.x} cy={current.y} r={4} stroke="none" />
        <rect x={left} y={top} {...LABEL} rx={6} fill={palette.background.paper} />
      </g>
      <text x={left + 10} y={top + 23} fill={colour} fontSize={13} fontWeight={700}>
        {change}
      </text>
      <text x={left + 10} y={top + 41} fill={palette.text.primary} fontSize={12}>
        {span}
      </text>
    </svg>
  );
};
