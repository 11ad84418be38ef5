import Typography from '@mui/material/Typography';

/** Stands here until the real screen does. */
export const RegisterForm = () => <Typography sx={{ p: 3 }}>Sign-up is not built yet.</Typography>;
