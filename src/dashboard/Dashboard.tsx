import Typography from '@mui/material/Typography';

/** Stands here until the real screen does. */
export const Dashboard = () => <Typography sx={{ p: 3 }}>The dashboard is not built yet.</Typography>;
