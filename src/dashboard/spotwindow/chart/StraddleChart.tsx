import Box from '@mui/material/Box';
import CircularProgress from '@mui/material/CircularProgress';
import Stack from '@mui/material/Stack';
import { type MouseEvent, useState } from 'react';
import { deployment } from '../../../model';
import { useWhenChanged } from '../../../model/page';
import { parseTimeframeSeconds } from '../../intervals';
import type { SeriesVisibility } from '../../records';
import type { Layout } from '../windowState';
import { ChartToolbar } from './ChartToolbar';
import { CrosshairTooltip } from './CrosshairTooltip';
import { MeasureOverlay } from './MeasureOverlay';
import { SeriesBar, SeriesChip, SeriesPopover } from './SeriesControls';
import { hasLeftScale } from './series';
import { useMeasure } from './useMeasure';
import { useStraddleDrawing } from './useStraddleDrawing';

const COMPACT_BELOW = 640;

/** The panes take a while to find their widths. */
const RESET_AGAIN_MS = [60, 200, 500];

const cover = { position: 'absolute', inset: 0, alignItems: 'center', justifyContent: 'center' } as const;

const Watermarks = ({ symbol }: { symbol: string }) => {
  const { webAddress } = deployment().app;
  return (
    <Stack aria-hidden sx={{ ...cover, zIndex: 2, containerType: 'inline-size', pointerEvents: 'none' }}>
      <Box sx={{ fontSize: 'min(96px, 13cqw)', fontWeight: 800, opacity: 0.06 }}>{symbol}</Box>
      {webAddress && (
        <Box sx={{ position: 'absolute', bottom: 88, opacity: 0.2 }}>{new URL(webAddress).host}</Box>
      )}
    </Stack>
  );
};

const Loading = ({ symbol }: { symbol: string }) => (
  <Stack role="status" sx={{ ...cover, zIndex: 7, gap: 1.5, bgcolor: 'background.paper', opacity: 0.85 }}>
    <CircularProgress size={28} />
    Loading {symbol} chart data...
  </Stack>
);

interface StraddleChartProps {
  symbol: string;
  /** The timeframe. */
  interval: string;
  visibleSeries: SeriesVisibility;
  onVisibleSeriesChange: (visible: SeriesVisibility) => void;
  layoutMode: Layout;
  /** A change brings the view back to the newest bar. */
  resetTrigger: number;
}

/** The ATM straddle of an index through the day, with the shifts of its strike. */
export const StraddleChart = ({
  symbol,
  interval,
  visibleSeries,
  onVisibleSeriesChange,
  layoutMode,
  resetTrigger,
}: StraddleChartProps) => {
  const { box, drawing, size, hover, isLoading } = useStraddleDrawing(symbol, interval, visibleSeries);
  const { measure, capture, ...tool } = useMeasure(drawing);
  const [menuAnchor, setMenuAnchor] = useState<HTMLElement>();

  useWhenChanged([layoutMode, resetTrigger], () => {
    const reset = () => drawing.current?.resetView();
    reset();
    const timers = RESET_AGAIN_MS.map((delay) => setTimeout(reset, delay));
    return () => timers.forEach(clearTimeout);
  });

  const isCompact = layoutMode !== '1' || (size !== undefined && size.width < COMPACT_BELOW);
  const series = { visible: visibleSeries, onChange: onVisibleSeriesChange };
  const openMenu = ({ currentTarget }: MouseEvent<HTMLElement>) => setMenuAnchor(currentTarget);

  return (
    <Box sx={{ position: 'relative', flex: 1, minHeight: 0, overflow: 'hidden', userSelect: 'none' }}>
      <Box ref={box} onPointerDown={tool.clear} sx={{ position: 'absolute', inset: 0 }} />
      <Watermarks symbol={symbol} />
      {capture && <Box {...capture} sx={{ ...cover, zIndex: 4, cursor: 'crosshair', touchAction: 'none' }} />}
      {size && measure && (
        <MeasureOverlay measure={measure} barSeconds={parseTimeframeSeconds(interval)} size={size} />
      )}
      {size && hover && !capture && <CrosshairTooltip hover={hover} size={size} />}
      <ChartToolbar
        symbol={symbol}
        drawing={drawing}
        isCompact={isCompact}
        hasLeftScale={hasLeftScale(visibleSeries)}
        isMeasuring={tool.isOn}
        onToggleMeasure={tool.toggle}
        onOpenMenu={openMenu}
      />
      {/* In a narrow chart, the controls stand above the chart library's logo, which its licence wants to be seen. */}
      <Box
        sx={{ position: 'absolute', bottom: isCompact ? 60 : 36, left: '50%', zIndex: 5, translate: '-50%' }}
      >
        {isCompact ? (
          <SeriesChip visible={visibleSeries} onOpenMenu={openMenu} />
        ) : (
          <SeriesBar {...series} onOpenMenu={openMenu} />
        )}
      </Box>
      {menuAnchor && (
        <SeriesPopover {...series} anchor={menuAnchor} onClose={() => setMenuAnchor(undefined)} />
      )}
      {isLoading && <Loading symbol={symbol} />}
    </Box>
  );
};
