import Card from '@mui/material/Card';
import Typography from '@mui/material/Typography';
import { type ReactNode, useCallback, useState } from 'react';
import { FOOTER_HEIGHT, TOP_BAR_HEIGHT, ToolLine } from '../../ui/page';

const BAR_HEIGHT = 36;
const ROW_HEIGHT = 38;
const COLUMN_HEADS_HEIGHT = 33;
/** Taller than any grid. */
const FAR = '100000px';

/** Keeps the column heads under the bar, and the scroll bar on the screen, while the page scrolls through a grid. */
const gridInSight = (barBottom: number) => ({
  // The column heads begin a pixel above the bar's lower edge: a zoomed page would show a slit between the two.
  '& .ag-root-wrapper': { overflow: 'clip', viewTimeline: `--grid block ${barBottom - 1}px 0px` },
  '& .ag-root': { overflow: 'clip', minWidth: 0 },
  '& .ag-grid-viewport': { overflowY: 'hidden' },
  // Room for two new rows at the end, so that they push down no row of a panel below, where the pointer may be.
  '&:has(~ section .ag-row) .ag-grid-viewport': { paddingBottom: `${2 * ROW_HEIGHT}px` },
  // The column heads cannot stick to the page, as their box scrolls sideways: they move down as far as it moves up.
  '@keyframes followPage': { to: { transform: `translateY(${FAR})` } },
  '& .ag-grid-pinned-top-rows': {
    animation: 'followPage linear both',
    animationTimeline: '--grid',
    animationRange: `exit-crossing 0px exit-crossing ${FAR}`,
  },
  '& .ag-cell': { scrollMarginTop: barBottom + COLUMN_HEADS_HEIGHT, scrollMarginBottom: FOOTER_HEIGHT },
  '& .ag-body-horizontal-scroll': {
    position: 'sticky',
    bottom: FOOTER_HEIGHT,
    zIndex: 2,
    bgcolor: 'divider',
  },
});

interface PanelProps {
  title: string;
  /** Stands beside the title. */
  head: ReactNode;
  /** Stand at the end of the bar, or in its second line. */
  figures?: ReactNode;
  children: ReactNode;
}

/** An open positions grid under its bar. Title, column heads and scroll bar stay in sight, however long the grid. */
export const Panel = ({ title, head, figures, children }: PanelProps) => {
  // In a narrow window the bar has two lines.
  const [barHeight, setBarHeight] = useState(BAR_HEIGHT);
  const measure = useCallback((bar: HTMLDivElement | null) => {
    if (!bar) return;
    const observer = new ResizeObserver(() => setBarHeight(bar.offsetHeight));
    observer.observe(bar);
    return () => observer.disconnect();
  }, []);
  return (
    <Card
      component="section"
      aria-label={title}
      variant="outlined"
      sx={{ p: 0, gap: 0, overflow: 'clip', ...gridInSight(TOP_BAR_HEIGHT + barHeight) }}
    >
      <ToolLine
        ref={measure}
        sx={{
          position: 'sticky',
          top: TOP_BAR_HEIGHT,
          zIndex: 3,
          bgcolor: 'inherit',
          minHeight: BAR_HEIGHT,
          pl: 1,
          pr: 1.5,
          py: 0.5,
          '& .MuiInputBase-root': { height: 26, fontSize: 12 },
          '& .MuiButton-root': { minWidth: 0 },
          '& h6[data-cut-off]': { position: 'relative', top: -6 },
          // The note stands under the title: a bar that broke into two lines would move every row.
          '& h6[data-cut-off]::after': {
            content: 'attr(data-cut-off)',
            position: 'absolute',
            top: 'calc(100% - 3px)',
            left: 0,
            px: 0.5,
            borderRadius: 0.5,
            bgcolor: 'warning.main',
            color: 'warning.contrastText',
            fontSize: 11,
            lineHeight: '14px',
            whiteSpace: 'nowrap',
          },
        }}
      >
        <div>
          <Typography variant="subtitle2">{title}</Typography>
          {head}
        </div>
        {figures && <div>{figures}</div>}
      </ToolLine>
      {children}
    </Card>
  );
};
