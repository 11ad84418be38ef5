import Divider from '@mui/material/Divider';
import Paper from '@mui/material/Paper';
import { formatGrouped, formatTooltipTime } from './chartFormats';
import { SERIES_COLORS } from './series';
import type { Hover } from './useStraddleDrawing';

const within = (wanted: number, most: number) => Math.max(10, Math.min(wanted, most));

const Line = ({ label, value, color }: { label: string; value: string; color?: string }) => (
  <div style={{ display: 'flex', justifyContent: 'space-between' }}>
    <span>{label}</span>
    <b style={{ color }}>{value}</b>
  </div>
);

interface CrosshairTooltipProps {
  hover: Hover;
  /** The size of the chart. */
  size: { width: number; height: number };
}

/** All figures of the point under the crosshair, whatever series are shown. */
export const CrosshairTooltip = ({ hover: { x, y, point }, size }: CrosshairTooltipProps) => (
  <Paper
    role="tooltip"
    variant="outlined"
    style={{ left: within(x + 18, size.width - 220), top: within(y - 60, size.height - 270) }}
    sx={{
      position: 'absolute',
      zIndex: 6,
      width: 200,
      px: 1.5,
      py: 1,
      fontSize: 12,
      lineHeight: 1.8,
      boxShadow: 1,
      pointerEvents: 'none',
    }}
  >
    <Line label="Straddle Price" value={point.straddle.toFixed(2)} color={SERIES_COLORS.straddle} />
    <Line label="ATM %" value={`${point.atmPercent.toFixed(2)}%`} color={SERIES_COLORS.atmPercent} />
    {point.ceQuote !== undefined && (
      <Line label={`• ${point.atmStrike} Call:`} value={point.ceQuote.toFixed(2)} />
    )}
    {point.peQuote !== undefined && (
      <Line label={`• ${point.atmStrike} Put:`} value={point.peQuote.toFixed(2)} />
    )}
    <Line label="Synthetic Fut" value={formatGrouped(point.synthetic)} color={SERIES_COLORS.synthetic} />
    <Line label="Spot Price" value={formatGrouped(point.spot)} />
    <Divider sx={{ my: 0.5 }} />
    {formatTooltipTime(point.time)}
  </Paper>
);
