import Typography from '@mui/material/Typography';

/** Stands here until the real screen does. */
export const SettingsForm = () => <Typography sx={{ p: 3 }}>The settings form is not built yet.</Typography>;
