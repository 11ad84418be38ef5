import Button from '@mui/material/Button';
import Stack from '@mui/material/Stack';
import { useTheme } from '@mui/material/styles';
import Typography from '@mui/material/Typography';
import { Link } from 'react-router';
import { readable } from '../theme/colours';

/** A price line that breaks off. */
const BrokenChart = () => {
  const { palette } = useTheme();
  return (
    <svg width="280" height="140" viewBox="0 0 280 140" fill="none" aria-hidden="true">
      <path d="M20 10v110h240" stroke={palette.divider} strokeWidth="2" />
      <g strokeWidth="3" strokeLinecap="round" strokeLinejoin="round">
        <path d="m20 96 28-20 24 14 30-44 22 22" stroke={readable.primary(palette.mode)} />
        <path d="m124 68 44 34" stroke={palette.text.secondary} strokeDasharray="2 9" />
        <path d="m168 102 26-10 24-38 34-16" stroke={palette.divider} />
      </g>
      <circle cx="124" cy="68" r="5" fill={readable.error(palette.mode)} />
    </svg>
  );
};

/** The page of every address that leads nowhere. */
export const NotFound = () => (
  <Stack component="main" sx={{ flex: 1, alignItems: 'center', justifyContent: 'center', gap: 2, p: 3 }}>
    <BrokenChart />
    <Typography component="h1" variant="h5">
      Oops! Page Not Found
    </Typography>
    <Typography sx={{ maxWidth: 440, textAlign: 'center', color: 'text.secondary' }}>
      The page you're looking for doesn't exist or has been moved. Let's get you back on track.
    </Typography>
    <Button component={Link} to="/dashboard" variant="contained">
      Return Home
    </Button>
  </Stack>
);
