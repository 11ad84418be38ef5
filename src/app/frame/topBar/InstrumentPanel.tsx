import Tune from '@mui/icons-material/Tune';
import Box from '@mui/material/Box';
import Drawer from '@mui/material/Drawer';
import IconButton from '@mui/material/IconButton';
import type { Theme } from '@mui/material/styles';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import useMediaQuery from '@mui/material/useMediaQuery';
import { Suspense, useState } from 'react';
import { InstrumentSelectionPanel } from '../screens';

const panel = (
  <Suspense>
    <InstrumentSelectionPanel />
  </Suspense>
);

/** The header bar inside the top bar. In a narrow window it stands in a drawer, and works on while that is closed. */
export const InstrumentPanel = () => {
  const isNarrow = useMediaQuery((theme: Theme) => theme.breakpoints.down('md'));
  const [isDrawerOpen, setIsDrawerOpen] = useState(false);
  return (
    <>
      <Box sx={{ flex: 1, minWidth: 0, display: 'flex' }}>{!isNarrow && panel}</Box>
      {isNarrow && (
        <>
          <Tooltip title="Instruments & market data">
            <IconButton
              size="small"
              aria-label="Open instruments panel"
              onClick={() => setIsDrawerOpen(true)}
            >
              <Tune fontSize="small" />
            </IconButton>
          </Tooltip>
          <Drawer
            keepMounted
            anchor="bottom"
            open={isDrawerOpen}
            onClose={() => setIsDrawerOpen(false)}
            slotProps={{
              paper: {
                'aria-label': 'Instrument & Market Data',
                sx: { maxHeight: '70vh', p: 2, gap: 2, borderRadius: '16px 16px 0 0' },
              },
            }}
          >
            <Typography component="h2" variant="subtitle1">
              Instrument & Market Data
            </Typography>
            {panel}
          </Drawer>
        </>
      )}
    </>
  );
};
