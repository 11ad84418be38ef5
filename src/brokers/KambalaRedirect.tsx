import Typography from '@mui/material/Typography';

/** Stands here until the real screen does. */
export const KambalaRedirect = () => (
  <Typography sx={{ p: 3 }}>The return from Kambala's sign-in is not built yet.</Typography>
);
