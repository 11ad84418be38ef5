import { alpha, type ThemeOptions } from '@mui/material/styles';
import { gray, orange } from './colours';

export const feedbackOverrides: ThemeOptions['components'] = {
  MuiAlert: {
    styleOverrides: {
      root: ({ theme }) => ({
        borderRadius: 10,
        border: `1px solid ${alpha(orange[300], 0.5)}`,
        color: theme.palette.text.primary,
        backgroundColor: alpha(orange[100], 0.5),
        ...theme.applyStyles('dark', { backgroundColor: alpha(orange[900], 0.5) }),
        '& .MuiAlert-icon': { color: orange[500] },
      }),
    },
  },
  MuiDialog: {
    styleOverrides: {
      paper: ({ theme }) => ({
        borderRadius: 10,
        border: `1px solid ${theme.palette.divider}`,
        ...theme.applyStyles('dark', {
          backgroundImage: 'radial-gradient(ellipse at 50% 0%, hsl(210, 60%, 13%), hsl(220, 35%, 4%))',
        }),
      }),
    },
  },
  MuiDialogTitle: { styleOverrides: { root: { padding: '16px 20px 8px', fontWeight: 600 } } },
  MuiDialogContent: { styleOverrides: { root: { padding: '8px 20px' } } },
  MuiDialogActions: { styleOverrides: { root: { padding: '12px 20px 16px' } } },
  MuiLinearProgress: {
    styleOverrides: {
      root: ({ theme }) => ({
        height: 8,
        borderRadius: 8,
        backgroundColor: gray[200],
        ...theme.applyStyles('dark', { backgroundColor: gray[600] }),
      }),
      bar: { borderRadius: 8 },
    },
  },
};
