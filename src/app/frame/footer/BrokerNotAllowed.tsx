import Language from '@mui/icons-material/Language';
import Button from '@mui/material/Button';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { useQueryClient } from '@tanstack/react-query';
import { useNavigate } from 'react-router';
import { NoSupport } from '../../../content/page';
import { deployment } from '../../../model';
import { inDesktop, ipcBridge } from '../../../shell/bridge/page';
import { ButtonRow, InstallerButtons } from '../../../ui/page';
import { logoutColours } from '../logoutColours';
import { forgetUser } from '../startupLoad';

/** Opens the same pages in the system's browser, for a broker that the desktop program cannot serve. */
const BrowserSection = () => {
  const { webAddress } = deployment().app;
  return (
    webAddress && (
      <ButtonRow>
        <Button
          variant="contained"
          startIcon={<Language />}
          onClick={() => void ipcBridge()?.invoke('redirectToBrowser', webAddress)}
        >
          Open In Browser
        </Button>
      </ButtonRow>
    )
  );
};

const DownloadSection = () => <InstallerButtons windows="Download for Windows" macOS="Download for macOS" />;

/** The page for a broker that cannot be served here, in the desktop program or in a browser. */
export const BrokerNotAllowed = () => {
  const cache = useQueryClient();
  const navigate = useNavigate();
  const { webAddress } = deployment().app;
  const logOut = () => {
    forgetUser(cache);
    navigate('/');
  };
  const otherPlace = inDesktop()
    ? webAddress && `Please use Pavona on ${new URL(webAddress).host} `
    : 'Please use our Desktop App.  ';
  return (
    <Stack component="main" sx={{ flex: 1, alignItems: 'center', justifyContent: 'center', gap: 2, p: 3 }}>
      <NoSupport />
      <Typography component="p" sx={{ color: 'text.secondary', textAlign: 'center' }}>
        Broker is not eligible for the {inDesktop() ? 'Desktop App' : 'Web Browser'}.{' '}
        {otherPlace && `${otherPlace}or `}
        <Button
          variant="text"
          onClick={logOut}
          sx={[
            logoutColours,
            { height: 'auto', minWidth: 0, px: 0.5, py: 0, font: 'inherit', fontWeight: 600 },
          ]}
        >
          Logout
        </Button>
      </Typography>
      {inDesktop() ? <BrowserSection /> : <DownloadSection />}
    </Stack>
  );
};
