import Paper from '@mui/material/Paper';
import Typography from '@mui/material/Typography';
import { deployment } from '../../../model';
import { InstallerButtons } from '../../../ui/page';

/** The maker's name, drawn. */
const MakerLogo = () => (
  <svg width="150" height="40" viewBox="0 0 150 40" role="img" aria-label="Morvel">
    <path d="M4 31V11l9 11 9-11v20" fill="none" stroke="#0b7de0" strokeWidth="4" strokeLinejoin="round" />
    <text x="32" y="29" fill="currentColor" fontSize="24" fontWeight="700" letterSpacing="1">
      orvel
    </text>
  </svg>
);

/** Tells browser users of the desktop program. */
export const DownloadBox = () =>
  deployment().app.installerAddress && (
    <Paper
      elevation={1}
      sx={{ position: 'fixed', bottom: 50, left: 20, p: 2, display: 'flex', flexDirection: 'column', gap: 1 }}
    >
      <MakerLogo />
      <Typography variant="subtitle2">Download Pavona Now!</Typography>
      <Typography variant="body2">Get started with Morvel's powerful tools today!</Typography>
      <InstallerButtons windows="Windows" macOS="macOS" />
    </Paper>
  );
