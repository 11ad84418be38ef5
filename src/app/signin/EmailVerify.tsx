import Typography from '@mui/material/Typography';

/** Stands here until the real screen does. */
export const EmailVerify = () => <Typography sx={{ p: 3 }}>E-mail verification is not built yet.</Typography>;
