import Typography from '@mui/material/Typography';

/** Stands here until the real screen does. */
export const Login = () => <Typography sx={{ p: 3 }}>Sign-in is not built yet.</Typography>;
