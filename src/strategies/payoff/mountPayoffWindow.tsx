import Box from '@mui/material/Box';
import { createRoot } from 'react-dom/client';
import { ipcBridge } from '../../shell/bridge/page';
import { WindowTheme } from '../../ui/page';
import { PayoffWindow } from './PayoffWindow';

const GROUND = { dark: 'rgb(11 14 20)', light: '#fff' };

/** The start data comes once, when the page has loaded: call this in the page's first turn. */
export const mountPayoffWindow = (): void => {
  const root = createRoot(document.getElementById('win2root')!);
  ipcBridge()?.on('winB_theme', (_event, { theme, instrument, ...data }) =>
    root.render(
      <WindowTheme mode={theme}>
        <Box sx={{ height: '100vh', px: '5vw', py: '5vh', bgcolor: GROUND[theme] }}>
          <PayoffWindow instrumentName={instrument} {...data} />
        </Box>
      </WindowTheme>,
    ),
  );
};
