import CircularProgress from '@mui/material/CircularProgress';
import { alpha, type Theme, type ThemeOptions } from '@mui/material/styles';
import type { KeyboardEvent } from 'react';
import { brand, gray, readable } from './colours';
import { themeCheckboxIcons } from './themeCheckboxIcons';

/** Outlined and text buttons, and labels, carry their colour as text. */
const readableText = (theme: Theme, colour: keyof typeof readable) => ({
  color: readable[colour](theme.palette.mode),
});

const neutralButton = (theme: Theme) => ({
  color: theme.palette.text.primary,
  '&:hover': { backgroundColor: theme.palette.action.hover },
});

const outline = (theme: Theme) => ({ border: `1px solid ${theme.palette.divider}` });

const colouredVariants = (['error', 'warning', 'success', 'info'] as const).flatMap((color) =>
  (['outlined', 'text'] as const).map((variant) => ({
    props: { color, variant },
    style: ({ theme }: { theme: Theme }) => readableText(theme, color),
  })),
);

/** Ignores the repeats of a held Enter key, which would press a focused button anew, thirty orders a second. */
const pressOnce = (event: KeyboardEvent): void => {
  if (event.repeat && event.key === 'Enter') event.preventDefault();
};

export const inputsOverrides: ThemeOptions['components'] = {
  MuiButtonBase: { defaultProps: { disableRipple: true, onKeyDown: pressOnce } },
  MuiButton: {
    defaultProps: {
      disableElevation: true,
      // What a button with `loading` shows in place of its label.
      loadingIndicator: <CircularProgress aria-label="Please wait" color="inherit" size={24} />,
    },
    styleOverrides: {
      loadingIndicator: ({ theme }) => ({ color: theme.palette.text.secondary }),
      root: {
        boxShadow: 'none',
        borderRadius: 8,
        textTransform: 'none',
        whiteSpace: 'nowrap',
        variants: [
          { props: { size: 'small' }, style: { height: '1.5rem', padding: '0 10px' } },
          { props: { size: 'medium' }, style: { height: '2.5rem', padding: '0 16px' } },
          {
            props: { variant: 'contained', color: 'primary' },
            style: ({ theme }) => ({
              backgroundColor: gray[900],
              color: '#fff',
              '&:hover': { backgroundColor: gray[600] },
              ...theme.applyStyles('dark', {
                backgroundColor: gray[50],
                color: '#000',
                '&:hover': { backgroundColor: gray[300] },
              }),
            }),
          },
          {
            props: { variant: 'contained', color: 'secondary' },
            style: { backgroundColor: brand[500], color: '#fff', '&:hover': { backgroundColor: brand[700] } },
          },
          {
            props: { variant: 'outlined', color: 'primary' },
            style: ({ theme }) => ({ ...neutralButton(theme), borderColor: theme.palette.divider }),
          },
          { props: { variant: 'text', color: 'primary' }, style: ({ theme }) => neutralButton(theme) },
          {
            props: { variant: 'outlined', color: 'secondary' },
            style: ({ theme }) => ({
              ...readableText(theme, 'secondary'),
              borderColor: alpha(brand[400], 0.5),
              backgroundColor: alpha(brand[300], 0.08),
              '&:hover': { backgroundColor: alpha(brand[300], 0.2) },
            }),
          },
          {
            props: { variant: 'text', color: 'secondary' },
            style: ({ theme }) => ({
              ...readableText(theme, 'secondary'),
              '&:hover': { backgroundColor: alpha(brand[300], 0.2) },
            }),
          },
          ...colouredVariants,
        ],
      },
    },
  },
  MuiIconButton: {
    styleOverrides: {
      root: ({ theme }) => ({
        ...outline(theme),
        borderRadius: 8,
        padding: 0,
        color: theme.palette.text.primary,
        '&:hover': { backgroundColor: theme.palette.action.hover },
        variants: [
          { props: { size: 'small' }, style: { width: '2.25rem', height: '2.25rem' } },
          { props: { size: 'medium' }, style: { width: '2.5rem', height: '2.5rem' } },
          // Inside a field or at the end of a heading a second frame would only add lines.
          { props: { edge: 'end' }, style: { border: 0, width: '1.75rem', height: '1.75rem' } },
          { props: { edge: 'start' }, style: { border: 0, width: '1.75rem', height: '1.75rem' } },
        ],
      }),
    },
  },
  MuiToggleButtonGroup: { styleOverrides: { root: { borderRadius: 10 } } },
  MuiToggleButton: {
    styleOverrides: {
      root: ({ theme }) => ({
        borderRadius: 10,
        padding: '6px 14px',
        fontSize: 16,
        fontWeight: 600,
        textTransform: 'none',
        color: theme.palette.text.secondary,
        '&.Mui-selected': {
          color: brand[500],
          ...theme.applyStyles('dark', { color: theme.palette.text.primary }),
        },
      }),
    },
  },
  MuiCheckbox: {
    defaultProps: themeCheckboxIcons,
    styleOverrides: {
      root: ({ theme }) => ({
        width: 16,
        height: 16,
        padding: 0,
        // The box is small, the area that takes a click is not.
        '& input': { top: -6, left: -6, width: 28, height: 28 },
        borderRadius: 5,
        border: `1px solid ${alpha(gray[500], 0.8)}`,
        backgroundColor: theme.palette.background.default,
        '&:hover': { borderColor: brand[400] },
        '&.Mui-checked, &.MuiCheckbox-indeterminate': {
          color: '#fff',
          backgroundColor: brand[500],
          borderColor: brand[500],
          '&:hover': { backgroundColor: brand[700] },
        },
        '&.Mui-disabled': { opacity: 0.5 },
      }),
    },
  },
  MuiInputBase: {
    styleOverrides: {
      input: { '&::placeholder': { opacity: 0.5, color: 'inherit' } },
    },
  },
  MuiOutlinedInput: {
    styleOverrides: {
      root: ({ theme }) => ({
        borderRadius: 8,
        backgroundColor: theme.palette.background.default,
        '& .MuiOutlinedInput-notchedOutline': { borderColor: theme.palette.divider },
        '&:hover:not(.Mui-disabled, .Mui-error, .Mui-focused) .MuiOutlinedInput-notchedOutline': {
          borderColor: gray[500],
        },
        '&.Mui-focused .MuiOutlinedInput-notchedOutline': { borderWidth: 1 },
        '&.Mui-error .MuiOutlinedInput-notchedOutline': { borderColor: readable.error(theme.palette.mode) },
      }),
      input: {
        height: 'auto',
        minHeight: '1.4375em',
        padding: '8px 12px',
        variants: [{ props: { size: 'small' }, style: { padding: '4px 10px' } }],
      },
      multiline: { padding: 0 },
    },
  },
  MuiInputLabel: {
    styleOverrides: {
      outlined: {
        '&:not(.MuiInputLabel-shrink)': { transform: 'translate(12px, 8px)' },
        '&.MuiInputLabel-sizeSmall:not(.MuiInputLabel-shrink)': { transform: 'translate(10px, 4px)' },
      },
    },
  },
  MuiFormControlLabel: { styleOverrides: { root: { gap: 8, margin: 0 } } },
  MuiFormLabel: {
    styleOverrides: {
      root: ({ theme }) => ({
        '&.Mui-focused': { color: theme.palette.text.primary },
        '&.Mui-error': readableText(theme, 'error'),
      }),
      asterisk: ({ theme }) => readableText(theme, 'error'),
    },
  },
  MuiFormHelperText: {
    styleOverrides: {
      root: ({ theme }) => ({ marginLeft: 2, '&.Mui-error': readableText(theme, 'error') }),
    },
  },
};
