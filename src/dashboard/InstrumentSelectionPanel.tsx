import Typography from '@mui/material/Typography';

/** Stands here until the real screen does. */
export const InstrumentSelectionPanel = () => <Typography sx={{ p: 3 }}>The header bar is not built yet.</Typography>;
