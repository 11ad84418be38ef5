import Box from '@mui/material/Box';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import type { ReactNode } from 'react';
import { AccountCard, AccountScreen, brand } from '../../ui/page';

/** A quote that rises through a candle. */
const Logo = () => (
  <Stack direction="row" sx={{ alignItems: 'center', gap: 1.5 }}>
    <svg viewBox="0 0 40 40" width={40} height={40} aria-hidden>
      <rect width={40} height={40} rx={10} fill={brand[500]} />
      <path d="M20 7v5m0 16v5" stroke="#fff" strokeWidth={2.5} strokeLinecap="round" />
      <rect x={15} y={12} width={10} height={16} rx={2.5} fill="#fff" />
      <path d="M7 27l8-5 10-4 8-7" fill="none" stroke={brand[300]} strokeWidth={2.5} strokeLinecap="round" />
    </svg>
    <Typography component="span" variant="h5" sx={{ fontWeight: 700 }}>
      Pavona
    </Typography>
  </Stack>
);

const Introduction = () => (
  <Stack sx={{ display: { xs: 'none', md: 'flex' }, flex: '0 1 480px', gap: 3 }}>
    <Logo />
    <Typography component="p" variant="h3" sx={{ fontWeight: 700, whiteSpace: 'pre-line' }}>
      {'Trade Smarter. \n Automate Better.'}
    </Typography>
    <Typography variant="subtitle1" component="p" sx={{ color: 'text.secondary', whiteSpace: 'pre-line' }}>
      {'Cutting-edge software that helps make options trading fast and easy. \nWhere speed meets strategy.'}
    </Typography>
  </Stack>
);

interface AccountFrameProps {
  /** Above the title. */
  mark?: ReactNode;
  title: string;
  subtitle?: ReactNode;
  /** In pixels. */
  width?: number;
  children: ReactNode;
}

/** A screen for users who are not trading yet: on the left what Pavona is, on the right the card with the task. */
export const AccountFrame = ({ mark, title, subtitle, width, children }: AccountFrameProps) => (
  <AccountScreen>
    <Introduction />
    <AccountCard sx={{ maxWidth: width, '& .MuiButton-root': { fontSize: 'body1.fontSize' } }}>
      {/* The mark's drawing, not its empty edge, lines up with the title. */}
      <Box component="header" sx={{ '& > svg': { ml: -0.5 } }}>
        {mark}
        <Typography component="h1" variant="h5" sx={{ fontWeight: 600 }}>
          {title}
        </Typography>
        {subtitle && (
          <Typography component="div" sx={{ mt: 0.5, color: 'text.secondary' }}>
            {subtitle}
          </Typography>
        )}
      </Box>
      {children}
    </AccountCard>
  </AccountScreen>
);
