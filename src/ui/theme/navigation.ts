import type { Theme, ThemeOptions } from '@mui/material/styles';
import { gray, readable } from './colours';
import { UnfoldArrow } from './themeCheckboxIcons';

const inverted = (theme: Theme) => ({
  color: '#fff',
  backgroundColor: gray[900],
  ...theme.applyStyles('dark', { color: '#000', backgroundColor: gray[50] }),
});

export const navigationOverrides: ThemeOptions['components'] = {
  MuiMenu: {
    styleOverrides: {
      paper: ({ theme }) => ({
        marginTop: 4,
        borderRadius: 8,
        border: `1px solid ${theme.palette.divider}`,
        backgroundImage: 'none',
        backgroundColor: '#fff',
        boxShadow: theme.shadows[1],
        ...theme.applyStyles('dark', { backgroundColor: gray[900] }),
      }),
      list: {
        backgroundColor: 'inherit',
        // The arrow keys must not leave a choice under the heading.
        '& .MuiListSubheader-sticky ~ li': { scrollMarginTop: 28 },
      },
    },
  },
  MuiMenuItem: {
    styleOverrides: {
      root: ({ theme }) => ({
        minHeight: 0,
        padding: '6px 8px',
        borderRadius: 6,
        '&.Mui-selected, &.Mui-selected:hover': {
          fontWeight: 600,
          backgroundColor: theme.palette.action.selected,
        },
      }),
    },
  },
  MuiSelect: {
    defaultProps: { IconComponent: UnfoldArrow },
    styleOverrides: {
      root: ({ theme }) => ({ backgroundColor: theme.palette.background.paper }),
      select: { '& > em': { opacity: 0.7 } },
      icon: ({ theme }) => ({ color: theme.palette.text.secondary, transform: 'none' }),
    },
  },
  MuiLink: {
    defaultProps: { underline: 'none' },
    styleOverrides: {
      root: ({ theme }) => ({
        position: 'relative',
        width: 'fit-content',
        color: readable.primary(theme.palette.mode),
        fontWeight: 500,
        '&::before': {
          content: '""',
          position: 'absolute',
          bottom: 0,
          width: '100%',
          height: 1,
          backgroundColor: 'currentColor',
          opacity: 0.3,
          transition: 'width 0.3s ease',
        },
        '&:hover::before': { width: 0 },
      }),
    },
  },
  MuiDrawer: {
    styleOverrides: {
      paper: ({ theme }) => ({
        backgroundImage: 'none',
        backgroundColor: theme.palette.background.default,
      }),
    },
  },
  MuiPaginationItem: {
    styleOverrides: {
      root: ({ theme }) => ({ '&.Mui-selected, &.Mui-selected:hover': inverted(theme) }),
    },
  },
  MuiTabs: {
    styleOverrides: {
      root: { minHeight: 'fit-content' },
      indicator: ({ theme }) => ({
        backgroundColor: gray[800],
        ...theme.applyStyles('dark', { backgroundColor: gray[200] }),
      }),
    },
  },
  MuiTab: {
    styleOverrides: {
      root: ({ theme }) => ({
        minWidth: 'fit-content',
        minHeight: 0,
        padding: '6px 10px',
        borderRadius: 8,
        textTransform: 'none',
        color: theme.palette.text.secondary,
        '&:hover': { color: theme.palette.text.primary, backgroundColor: theme.palette.action.hover },
        '&.Mui-selected': { color: gray[900], ...theme.applyStyles('dark', { color: '#fff' }) },
      }),
    },
  },
  MuiStepIcon: {
    styleOverrides: {
      root: ({ theme }) => ({
        width: 12,
        height: 12,
        borderRadius: '50%',
        color: 'transparent',
        border: `1px solid ${gray[400]}`,
        '& .MuiStepIcon-text': { display: 'none' },
        '&.Mui-active': { border: 0, color: theme.palette.primary.main },
        '&.Mui-completed': { border: 0, color: theme.palette.success.main },
      }),
    },
  },
  MuiStepLabel: { styleOverrides: { label: { '&.Mui-completed': { opacity: 0.6 } } } },
};
