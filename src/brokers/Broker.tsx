import Typography from '@mui/material/Typography';

/** Stands here until the real screen does. */
export const Broker = () => <Typography sx={{ p: 3 }}>Broker accounts are not built yet.</Typography>;
