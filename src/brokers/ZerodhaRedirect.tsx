import Typography from '@mui/material/Typography';

/** Stands here until the real screen does. */
export const ZerodhaRedirect = () => (
  <Typography sx={{ p: 3 }}>The return from Zerodha's sign-in is not built yet.</Typography>
);
