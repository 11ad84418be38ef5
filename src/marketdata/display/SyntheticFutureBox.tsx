import Stack from '@mui/material/Stack';
import TextField from '@mui/material/TextField';
import Typography from '@mui/material/Typography';
import { useSyntheticFuturesPrice } from '../syntheticFuture';

/** The synthetic future of the selected underlying, for the dashboard's toolbar. */
export const SyntheticFutureBox = () => {
  const { data = 0 } = useSyntheticFuturesPrice();
  return (
    <Stack direction="row" sx={{ alignItems: 'center', gap: 1 }}>
      <Typography variant="body2">Syn. Fut.:</Typography>
      <TextField
        size="small"
        value={data}
        slotProps={{
          input: { readOnly: true },
          htmlInput: { 'aria-label': 'Syn. Fut.', style: { textAlign: 'right' } },
        }}
      />
    </Stack>
  );
};
