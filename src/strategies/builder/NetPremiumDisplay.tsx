import Box from '@mui/material/Box';
import { alpha } from '@mui/material/styles';
import Typography from '@mui/material/Typography';
import type { CustomOrderLeg } from '../../execution';
import { gainColour, useNetPremium } from '../../rules/page';

export const NetPremiumDisplay = ({ orders }: { orders: readonly CustomOrderLeg[] }) => {
  const premium = useNetPremium(orders);
  const colour = gainColour(premium);
  return (
    <Typography component="span" variant="body2">
      Net Premium:{' '}
      <Box
        component="b"
        sx={{
          px: 1,
          py: 0.5,
          borderRadius: 1,
          color: colour,
          bgcolor: (theme) => alpha(colour(theme), 0.12),
        }}
      >
        ₹{Math.abs(premium).toFixed(2)} ({premium < 0 ? 'Debit' : 'Credit'})
      </Box>
    </Typography>
  );
};
