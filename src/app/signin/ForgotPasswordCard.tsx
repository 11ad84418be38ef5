import Typography from '@mui/material/Typography';

/** Stands here until the real screen does. */
export const ForgotPasswordCard = () => <Typography sx={{ p: 3 }}>Password reset is not built yet.</Typography>;
