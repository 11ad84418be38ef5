import Refresh from '@mui/icons-material/Refresh';
import Settings from '@mui/icons-material/Settings';
import IconButton from '@mui/material/IconButton';
import { alpha } from '@mui/material/styles';
import Toolbar from '@mui/material/Toolbar';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import type { Dispatch, SetStateAction } from 'react';
import { useLocation } from 'react-router';
import { setting } from '../../../model';
import { getUserData } from '../../../model/page';
import { useUserSettings } from '../../../shell/account/page';
import { logInfo } from '../../../shell/logging/page';
import { StyledAppBar, useUtilityStoreContext } from '../../../ui/page';
import { Clock } from './Clock';
import { InstrumentPanel } from './InstrumentPanel';
import { PaperModeSwitch } from './PaperModeSwitch';
import { ProfileTabs } from './ProfileTabs';
import { useLogout } from './useLogout';

const refreshPage = () => {
  logInfo('User Action Refresh Page');
  location.reload();
};

const refreshHint = (
  <>
    Refresh
    <br />
    Note: Price rules and scheduled exits will be removed.
  </>
);

const barStyle = {
  minHeight: 49,
  gap: 1.5,
  px: { xs: 1.5 },
  '& .name': { display: 'flex', alignItems: 'center', columnGap: 1.5 },
  // On half a screen all parts of the bar move closer together, so that the market's figures stay whole.
  '@media (900px <= width < 1260px)': {
    gap: 0.75,
    '& .name': { display: 'block' },
    '& .MuiFormControlLabel-label': { width: 52, lineHeight: 1.1, textAlign: 'right', whiteSpace: 'normal' },
  },
};

/** The bar above every signed-in page. */
export const AppNav = ({ setContextResetKey }: { setContextResetKey: Dispatch<SetStateAction<number>> }) => {
  const { pathname } = useLocation();
  const { data: settings } = useUserSettings();
  const { openSetting, setOpenSetting } = useUtilityStoreContext();
  const { handleLogout, isLoggingOut, question } = useLogout(() => setContextResetKey((key) => key + 1));
  const isDashboard = pathname.includes('dashboard');
  const isTrading = isDashboard && getUserData().access_token !== '';

  return (
    <>
      <StyledAppBar
        sx={({ palette: { mode, info } }) => {
          const tint = alpha(mode === 'dark' ? info.dark : info.main, 0.3);
          // The tint lies over the bar's own background. Alone, it would let the page behind the bar shine through.
          return setting(settings, 'isPaperMode')
            ? { backgroundImage: `linear-gradient(${tint}, ${tint})` }
            : {};
        }}
      >
        <Toolbar variant="dense" sx={barStyle}>
          <div className="name">
            <Typography component="span" variant="h6" sx={{ fontWeight: 700, lineHeight: 1.2 }}>
              Pavona
            </Typography>
            <Clock />
          </div>
          {isTrading ? <InstrumentPanel /> : <span style={{ flex: 1 }} />}
          {isTrading && <PaperModeSwitch />}
          {isDashboard && (
            <Tooltip title={refreshHint}>
              <IconButton size="small" aria-label="Refresh" onClick={refreshPage}>
                <Refresh fontSize="small" />
              </IconButton>
            </Tooltip>
          )}
          {isTrading && (
            <IconButton
              size="small"
              aria-label="Settings"
              onClick={() => setOpenSetting((isOpen) => !isOpen)}
            >
              <Settings fontSize="small" />
            </IconButton>
          )}
        </Toolbar>
      </StyledAppBar>
      <ProfileTabs
        openSetting={openSetting}
        setOpenSetting={setOpenSetting}
        handleLogout={handleLogout}
        isLoggingOut={isLoggingOut}
      />
      {question}
    </>
  );
};
