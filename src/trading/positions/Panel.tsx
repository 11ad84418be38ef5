import Box from '@mui/material/Box';
import Card from '@mui/material/Card';
import Typography from '@mui/material/Typography';
import { type ReactNode, useCallback, useState } from 'react';
import { TOP_BAR_HEIGHT } from '../../ui/page';

const BAR_HEIGHT = 38;
const COLUMN_HEADS_HEIGHT = 33;
/** Taller than any grid. */
const FAR = '100000px';

/** Keeps the column heads under the bar, and the scroll bar on the screen, while the page scrolls through a grid. */
const gridInSight = (barBottom: number) => ({
  '& .ag-root-wrapper': { overflow: 'clip', viewTimeline: `--grid block ${barBottom}px 0px` },
  '& .ag-root': { overflow: 'clip', minWidth: 0 },
  '& .ag-grid-viewport': { overflowY: 'hidden' },
  // The heads lie in what scrolls sideways, so they cannot stick to the page: they move down as far as it moves up.
  '@keyframes followPage': { to: { transform: `translateY(${FAR})` } },
  '& .ag-grid-pinned-top-rows': {
    animation: 'followPage linear both',
    animationTimeline: '--grid',
    animationRange: `exit-crossing 0px exit-crossing ${FAR}`,
  },
  '& .ag-cell': { scrollMarginTop: barBottom + COLUMN_HEADS_HEIGHT },
  '& .ag-body-horizontal-scroll': { position: 'sticky', bottom: 0, zIndex: 2, bgcolor: 'divider' },
});

/** An open positions grid under its bar. However many rows it has, what is needed to read them stays in sight. */
export const Panel = ({ title, head, children }: { title: string; head: ReactNode; children: ReactNode }) => {
  // In a narrow window the bar has two lines.
  const [barHeight, setBarHeight] = useState(BAR_HEIGHT);
  const measure = useCallback((bar: HTMLElement) => {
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
      <Box
        ref={measure}
        sx={{
          position: 'sticky',
          top: TOP_BAR_HEIGHT,
          zIndex: 3,
          bgcolor: 'inherit',
          display: 'flex',
          flexWrap: 'wrap',
          alignItems: 'center',
          gap: 0.75,
          minHeight: BAR_HEIGHT,
          pl: 1,
          pr: 1.5,
          py: 0.5,
          '& .MuiInputBase-root': { height: 26, fontSize: 12 },
          '& .MuiButton-root': { minWidth: 0 },
          '@media (width < 1366px)': { columnGap: 0.5, '& .MuiTypography-body2': { fontSize: 11 } },
        }}
      >
        <Typography variant="subtitle2">{title}</Typography>
        {head}
      </Box>
      {children}
    </Card>
  );
};
