import Typography from '@mui/material/Typography';

/** Stands here until the real screen does. */
export const UpstoxRedirect = () => (
  <Typography sx={{ p: 3 }}>The return from Upstox's sign-in is not built yet.</Typography>
);
