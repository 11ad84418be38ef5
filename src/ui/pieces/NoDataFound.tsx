import Stack from '@mui/material/Stack';
import { useTheme } from '@mui/material/styles';
import Typography from '@mui/material/Typography';
import { NoDataFoundIllustration } from '../../content/page';

/** What a list screen shows when it has no rows. */
export const NoDataFound = () => {
  const { palette } = useTheme();
  return (
    <Stack sx={{ flex: 1, alignItems: 'center', justifyContent: 'center' }}>
      <NoDataFoundIllustration fill={palette.mode === 'dark' ? '#1d2026' : '#fff'} width={500} height={400} />
      <Typography component="h2" sx={{ typography: { xs: 'h6', sm: 'h5' }, '&&': { fontWeight: 700 } }}>
        No Data Found!
      </Typography>
    </Stack>
  );
};
