import Typography from '@mui/material/Typography';

/** Stands here until the real screen does. */
export const Profile = () => <Typography sx={{ p: 3 }}>The profile is not built yet.</Typography>;
