import { alpha, type Theme, type ThemeOptions } from '@mui/material/styles';
import { gray, green, readable, red } from './colours';

const pressedNext = '&.MuiChip-clickable:is(:hover, .Mui-focusVisible)';

const tintedChip = (color: 'success' | 'error', tones: typeof green | typeof red) => ({
  props: { color },
  style: ({ theme }: { theme: Theme }) => ({
    color: tones[500],
    borderColor: tones[200],
    backgroundColor: tones[50],
    [pressedNext]: { backgroundColor: tones[100] },
    ...theme.applyStyles('dark', {
      color: readable[color]('dark'),
      borderColor: tones[600],
      backgroundColor: tones[800],
      [pressedNext]: { backgroundColor: tones[700] },
    }),
  }),
});

export const dataDisplayOverrides: ThemeOptions['components'] = {
  MuiList: { styleOverrides: { root: { padding: 4 } } },
  MuiListItem: {
    styleOverrides: { root: { padding: '2px 8px' } },
  },
  MuiListItemButton: {
    styleOverrides: {
      root: ({ theme }) => ({
        gap: 8,
        padding: '4px 8px',
        borderRadius: 8,
        '&.Mui-selected, &.Mui-selected:hover': { backgroundColor: theme.palette.action.selected },
      }),
    },
  },
  MuiListItemIcon: { styleOverrides: { root: { minWidth: 0, '& .MuiSvgIcon-root': { fontSize: '1rem' } } } },
  MuiListItemText: { styleOverrides: { root: { margin: 0 } } },
  MuiListSubheader: {
    styleOverrides: {
      root: ({ theme }) => ({
        padding: '4px 8px',
        fontSize: theme.typography.caption.fontSize,
        fontWeight: 500,
        lineHeight: 1.6,
        // The heading stays in sight, and has to cover what scrolls beneath it.
        backgroundColor: 'inherit',
      }),
    },
  },
  MuiChip: {
    defaultProps: { size: 'small' },
    styleOverrides: {
      root: {
        border: '1px solid',
        borderRadius: 999,
        variants: [
          {
            props: { color: 'default' },
            style: ({ theme }) => ({
              borderColor: gray[200],
              backgroundColor: gray[100],
              ...theme.applyStyles('dark', {
                borderColor: gray[600],
                backgroundColor: alpha(gray[600], 0.3),
              }),
            }),
          },
          tintedChip('success', green),
          tintedChip('error', red),
        ],
      },
      label: { fontWeight: 600 },
    },
  },
  MuiTableCell: {
    styleOverrides: {
      root: ({ theme }) => ({ padding: '6px 10px', borderColor: theme.palette.divider }),
      head: ({ theme }) => ({ fontWeight: 600, color: theme.palette.text.secondary }),
    },
  },
  MuiTablePagination: {
    styleOverrides: {
      actions: { display: 'flex', gap: 8, '& .MuiIconButton-root': { width: 36, height: 36 } },
    },
  },
  MuiTooltip: {
    styleOverrides: {
      tooltip: ({ theme }) => ({
        padding: '6px 10px',
        fontSize: theme.typography.body2.fontSize,
        fontWeight: 400,
        color: '#fff',
        backgroundColor: gray[700],
        ...theme.applyStyles('dark', { color: gray[900], backgroundColor: gray[100] }),
      }),
      arrow: ({ theme }) => ({ color: gray[700], ...theme.applyStyles('dark', { color: gray[100] }) }),
    },
  },
  MuiTypography: {
    styleOverrides: {
      root: {
        variants: (['primary', 'secondary', 'error', 'warning', 'success', 'info'] as const).map((color) => ({
          props: { color },
          style: ({ theme }: { theme: Theme }) => ({ color: readable[color](theme.palette.mode) }),
        })),
      },
    },
  },
  MuiIcon: { defaultProps: { fontSize: 'small' } },
  MuiSvgIcon: {
    defaultProps: { fontSize: 'small' },
    styleOverrides: { fontSizeSmall: { fontSize: '1rem' } },
  },
};
