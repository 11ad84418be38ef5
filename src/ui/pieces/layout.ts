import AppBar from '@mui/material/AppBar';
import Card from '@mui/material/Card';
import type { MenuProps } from '@mui/material/Menu';
import { alpha, styled } from '@mui/material/styles';
import { brand, gray } from '../theme/colours';

/** How many of twelve columns one field of the settings tabs takes, by the width of the window. */
export const gridConfig = { xs: 12, sm: 6, md: 4, lg: 3 };
/** One switch of the General tab. */
export const gridSwitchConfig = { xs: 12, sm: 6, md: 4, lg: 4 };
/** One selector of the Family Account tab. */
export const gridSelectConfig = { xs: 12, sm: 6, md: 6, lg: 6 };

/** Long drop-down lists scroll inside, and the page behind them goes on scrolling. */
export const selectMenuProps: Partial<MenuProps> = {
  disableScrollLock: true,
  slotProps: { paper: { sx: { maxHeight: 280 } } },
};

export const TOP_BAR_HEIGHT = 50;
export const FOOTER_HEIGHT = 32;

/**
 * Two groups of controls at the ends of one line, or of two lines in a narrow window. The window's width alone decides
 * that. If a figure could break a line, a tick would move everything below it away from under the pointer.
 */
export const ToolLine = styled('div')({
  '&, & > *': { display: 'flex', alignItems: 'center', gap: 8, whiteSpace: 'nowrap' },
  '& > :first-of-type': { flexGrow: 1 },
  '@media (width < 1700px)': {
    flexDirection: 'column',
    '& > *': { width: '100%' },
    '& > :last-of-type:not(:first-of-type)': { justifyContent: 'flex-end' },
  },
});

/** The top bar. The settings drawer opens beneath it. */
export const StyledAppBar = styled(AppBar)(({ theme }) => ({
  height: TOP_BAR_HEIGHT,
  zIndex: theme.zIndex.drawer + 1,
  overflowX: 'auto',
  overflowY: 'hidden',
  color: theme.palette.text.primary,
  backgroundImage: 'none',
  backgroundColor: theme.palette.mode === 'dark' ? gray[800] : '#fff',
  borderBottom: `1px solid ${theme.palette.divider}`,
  boxShadow: 'none',
}));

/** The footer stays in sight, and holds the notices. Anywhere else they would cover what scrolls and is traded on. */
export const FooterContainer = styled('footer')(({ theme }) => ({
  position: 'sticky',
  bottom: 0,
  zIndex: 4,
  height: FOOTER_HEIGHT,
  marginTop: 'auto',
  padding: '6px 16px',
  backgroundColor: theme.palette.background.paper,
  borderTop: `1px solid ${theme.palette.divider}`,
}));

export const FooterContent = styled('div')({
  display: 'flex',
  alignItems: 'center',
  justifyContent: 'space-between',
  gap: 16,
});

/** The background of sign-in, sign-up and the other account screens. */
export const AccountScreen = styled('main')(({ theme }) => ({
  flex: 1,
  minHeight: '100vh',
  display: 'flex',
  alignItems: 'center',
  justifyContent: 'center',
  gap: theme.spacing(8),
  padding: theme.spacing(3),
  // Nothing stands in columns here, so the digits need not have one width, which would also widen the hyphens.
  '&, & button, & input': { fontVariantNumeric: 'normal' },
  backgroundImage: `radial-gradient(ellipse at 50% 40%, ${alpha(brand[300], 0.14)}, transparent 60%)`,
}));

export const AccountCard = styled(Card)(({ theme }) => ({
  width: '100%',
  maxWidth: 500,
  padding: theme.spacing(4),
  boxShadow: theme.shadows[1],
}));
