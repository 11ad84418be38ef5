import Box from '@mui/material/Box';
import Chip from '@mui/material/Chip';
import Stack from '@mui/material/Stack';
import Typography, { type TypographyProps } from '@mui/material/Typography';
import type { AutoMultipliers, LotsBreakdown } from '../../execution';

interface TileProps {
  title: string;
  badge?: string;
  multiplier: number;
  color: TypographyProps['color'];
  lines: string[];
}

const Tile = ({ title, badge, multiplier, color, lines }: TileProps) => (
  <Box sx={{ flex: '1 1 200px', p: 1.5, border: 1, borderColor: 'divider', borderRadius: 1 }}>
    <Stack direction="row" sx={{ alignItems: 'center', justifyContent: 'space-between', gap: 1 }}>
      <Typography variant="body2" sx={{ fontWeight: 600 }}>
        {title}
      </Typography>
      {badge && <Chip label={badge} />}
    </Stack>
    <Typography variant="h5" component="p" color={color} sx={{ my: 0.5, fontWeight: 700 }}>
      {multiplier.toFixed(4)}
    </Typography>
    {lines.map((line) => (
      <Typography key={line} variant="body2" sx={{ color: 'text.secondary' }}>
        {line}
      </Typography>
    ))}
  </Box>
);

const tiles = { display: 'flex', flexWrap: 'wrap', gap: 1.5 };

export const AutoTiles = ({ auto }: { auto: AutoMultipliers }) => {
  const tile = (title: string, multiplier: number, index: 'Nifty' | 'Sensex') => {
    const { lots, qty, freezeQty, lotSize } = index === 'Nifty' ? auto.niftyDetails : auto.sensexDetails;
    const lines = [`Fits ${lots} lots (Qty: ${qty})`, `${index} Freeze: ${freezeQty} | Lot: ${lotSize}`];
    return <Tile title={title} badge={index} multiplier={multiplier} color="primary" lines={lines} />;
  };
  return (
    <Box sx={tiles}>
      {tile('Multiplier (Auto)', auto.multiplier, 'Sensex')}
      {tile('Custom Nifty Multiplier', auto.niftyMultiplier, 'Nifty')}
      {tile('Custom Sensex Multiplier', auto.sensexMultiplier, 'Sensex')}
    </Box>
  );
};

const figuresOf = ({ lots, qty, multiplier }: LotsBreakdown) => ({
  multiplier,
  lines: [`Fits ${lots} lots in Secondary account. Total Qty: ${qty}`],
});

export const BreakdownCards = ({ lower, upper }: { lower: LotsBreakdown; upper: LotsBreakdown }) => (
  <Box sx={tiles}>
    <Tile title="LOWER MULTIPLIER (Conservative)" color="success" {...figuresOf(lower)} />
    <Tile title="UPPER MULTIPLIER (Aggressive)" color="warning" {...figuresOf(upper)} />
  </Box>
);
