import CheckCircle from '@mui/icons-material/CheckCircle';
import Close from '@mui/icons-material/Close';
import MenuBook from '@mui/icons-material/MenuBook';
import Box from '@mui/material/Box';
import IconButton from '@mui/material/IconButton';
import Stack from '@mui/material/Stack';
import { styled } from '@mui/material/styles';
import Typography from '@mui/material/Typography';
import { CommonDialog } from '../../ui/page';
import { CATEGORY_TABS, STRATEGY_CATEGORIES } from '../catalogue/categories';
import { ICON_COLOURS } from '../catalogue/drawPayoff';
import type { StrategyCategory, StrategyDefinition } from '../records';

const LEGEND = [
  { label: 'Green Line:', text: ' Profit zone above the breakeven line.', colour: ICON_COLOURS.profit },
  { label: 'Red Line:', text: ' Loss / Risk zone below the breakeven line.', colour: ICON_COLOURS.loss },
  { label: 'Dashed Horizontal Line:', text: ' Zero P&L Breakeven reference line.', colour: 'inherit' },
];

const SUMMARIES: Record<StrategyCategory, { colour: string; text: string }> = {
  Bullish: {
    colour: ICON_COLOURS.profit,
    text: 'Strategies profiting when the market rises. Includes Call Spreads, Synthetic Futures, and Condors.',
  },
  Bearish: {
    colour: ICON_COLOURS.loss,
    text: 'Strategies profiting when the market declines. Includes Put Spreads, Short Synthetic Futures, and Reversals.',
  },
  Neutrals: {
    colour: '#D97706',
    text: 'Market-neutral strategies profiting from range-bound markets and time decay (Theta). Includes Straddles, Iron Butterflies, and Lizards.',
  },
  Others: {
    colour: '#A855F7',
    text: 'Volatility breakouts, Ratio Spreads, Strips, Straps, and dynamic multi-leg configurations.',
  },
};

const Frame = styled('div')(({ theme }) => ({
  padding: theme.spacing(1.5),
  border: `1px solid ${theme.palette.divider}`,
  borderRadius: 8,
}));

const Heading = styled('h3')(({ theme }) => ({
  ...theme.typography.subtitle1,
  display: 'flex',
  alignItems: 'center',
  gap: 6,
  margin: '0 0 4px',
  fontWeight: 700,
}));

const Lessons = ({ selected }: { selected: StrategyDefinition }) => (
  <Stack sx={{ gap: 2, pt: 1, fontVariantNumeric: 'normal' }}>
    <Frame>
      <Heading>How to Read Ready-Made Payoff Icons</Heading>
      {LEGEND.map(({ label, text, colour }) => (
        <Typography key={label}>
          • <b style={{ color: colour }}>{label}</b>
          {text}
        </Typography>
      ))}
    </Frame>
    <div>
      <Heading>Strategy Categories Breakdown</Heading>
      <Box sx={{ display: 'grid', gap: 1, gridTemplateColumns: { sm: '1fr 1fr' } }}>
        {CATEGORY_TABS.map(({ id, label }) => (
          <Frame key={id}>
            <Heading as="h4" style={{ color: SUMMARIES[id].colour }}>
              {label} Strategies ({STRATEGY_CATEGORIES[id].length} options)
            </Heading>
            <Typography color="textSecondary">{SUMMARIES[id].text}</Typography>
          </Frame>
        ))}
      </Box>
    </div>
    <Frame sx={{ borderColor: 'primary.main' }}>
      <Heading>
        <CheckCircle fontSize="small" color="primary" />
        Currently Selected: {selected.name}
      </Heading>
      <Typography color="textSecondary">{selected.description}</Typography>
    </Frame>
  </Stack>
);

interface LearnDialogProps {
  open: boolean;
  onClose: () => void;
  selected: StrategyDefinition;
}

export const LearnDialog = ({ open, onClose, selected }: LearnDialogProps) => (
  <CommonDialog
    open={open}
    onClose={onClose}
    maxWidth="md"
    title={
      <Stack component="span" direction="row" sx={{ alignItems: 'center', gap: 1 }}>
        <MenuBook />
        Learn Options Strategies
        <IconButton edge="end" aria-label="Close" onClick={onClose} sx={{ ml: 'auto' }}>
          <Close />
        </IconButton>
      </Stack>
    }
    content={<Lessons selected={selected} />}
    cancelLabel=""
    confirmLabel="Got it"
    onConfirm={onClose}
  />
);
