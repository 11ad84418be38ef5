import type { Theme, ThemeOptions } from '@mui/material/styles';
import { gray } from './colours';

const raised = (theme: Theme) => ({
  backgroundImage: 'none',
  backgroundColor: '#fff',
  ...theme.applyStyles('dark', { backgroundColor: gray[800] }),
});

export const surfacesOverrides: ThemeOptions['components'] = {
  MuiCssBaseline: {
    // Date pickers and the browser's other own pieces follow the theme, too.
    defaultProps: { enableColorScheme: true },
    styleOverrides: (theme) => ({
      // The page is dark while it loads, and would stay so beside the scroll bar.
      html: { backgroundColor: theme.palette.background.default },
      // Prices change many times a second: digits of one width keep them in place. Buttons do not inherit that.
      'body, button, input, select, textarea': { fontVariantNumeric: 'tabular-nums' },
      '*::-webkit-scrollbar': { width: 6, height: 6 },
      '*::-webkit-scrollbar-track, *::-webkit-scrollbar-corner': { backgroundColor: 'transparent' },
      '*::-webkit-scrollbar-thumb': {
        borderRadius: 10,
        backgroundColor: theme.palette.mode === 'dark' ? gray[600] : gray[400],
      },
      '*::-webkit-scrollbar-thumb:hover': { backgroundColor: gray[500] },
      '@supports not selector(::-webkit-scrollbar)': { '*': { scrollbarWidth: 'thin' } },
    }),
  },
  MuiAccordion: {
    defaultProps: { elevation: 0, disableGutters: true },
    styleOverrides: {
      root: ({ theme }) => ({
        ...raised(theme),
        border: `1px solid ${theme.palette.divider}`,
        '&:not(:first-of-type)': { borderTop: 0 },
        '&::before': { display: 'none' },
        '&:first-of-type': { borderTopLeftRadius: 8, borderTopRightRadius: 8 },
        '&:last-of-type': { borderBottomLeftRadius: 8, borderBottomRightRadius: 8 },
      }),
    },
  },
  MuiAccordionSummary: {
    styleOverrides: { root: { minHeight: 40 }, content: { margin: '8px 0' } },
  },
  MuiCard: {
    defaultProps: { elevation: 0 },
    styleOverrides: {
      root: ({ theme }) => ({
        ...raised(theme),
        display: 'flex',
        flexDirection: 'column',
        gap: 16,
        padding: 16,
        border: `1px solid ${theme.palette.divider}`,
        boxShadow: 'none',
      }),
    },
  },
  MuiCardHeader: { styleOverrides: { root: { padding: 0 }, action: { margin: 0 } } },
  MuiCardContent: { styleOverrides: { root: { padding: 0, '&:last-child': { paddingBottom: 0 } } } },
  MuiCardActions: { styleOverrides: { root: { padding: 0 } } },
};
