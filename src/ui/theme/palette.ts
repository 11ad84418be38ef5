import { alpha, createTheme, type Shadows, type ThemeOptions } from '@mui/material/styles';
import type { ThemeMode } from '../../model';
import { brand, gray, green, orange, red } from './colours';

declare module '@mui/material/styles' {
  interface TypeText {
    warning: string;
    tertiary: string;
    red: string;
  }
}

const lightPalette: ThemeOptions['palette'] = {
  mode: 'light',
  primary: { light: brand[200], main: brand[400], dark: brand[900], contrastText: brand[50] },
  info: { light: brand[100], main: brand[300], dark: brand[600], contrastText: gray[50] },
  warning: { light: orange[300], main: orange[400], dark: orange[800] },
  error: { light: red[300], main: red[400], dark: red[800] },
  success: { light: green[300], main: green[400], dark: green[800] },
  divider: alpha(gray[800], 0.2),
  background: { default: 'hsl(0, 0%, 99%)', paper: gray[50] },
  text: {
    primary: gray[800],
    secondary: gray[600],
    warning: orange[400],
    tertiary: green[600],
    red: red[800],
  },
  action: { hover: alpha(gray[500], 0.2), selected: alpha(gray[200], 0.3) },
};

const darkPalette: ThemeOptions['palette'] = {
  mode: 'dark',
  primary: { light: brand[300], main: brand[400], dark: brand[700], contrastText: brand[50] },
  info: { light: brand[500], main: brand[700], dark: brand[900], contrastText: brand[300] },
  warning: { light: orange[400], main: orange[500], dark: orange[700] },
  error: { light: red[400], main: red[500], dark: red[700] },
  success: { light: green[400], main: green[500], dark: green[700] },
  divider: alpha(gray[300], 0.2),
  background: { default: gray[700], paper: gray[800] },
  text: {
    primary: 'hsl(0, 0%, 100%)',
    secondary: gray[400],
    warning: orange[400],
    tertiary: green[400],
    red: red[300],
  },
  action: { hover: alpha(gray[600], 0.2), selected: alpha(gray[600], 0.3) },
};

const [flat, , ...higher] = createTheme().shadows;

const shadowsWith = (near: number, far: number): Shadows =>
  [
    flat,
    `hsla(220, 30%, 5%, ${near}) 0px 4px 16px 0px, hsla(220, 25%, 10%, ${far}) 0px 8px 16px -5px`,
    ...higher,
  ] as Shadows;

export const getPaletteTheme = (mode: ThemeMode): Pick<ThemeOptions, 'palette' | 'shape' | 'shadows'> => ({
  palette: {
    ...(mode === 'dark' ? darkPalette : lightPalette),
    secondary: { light: brand[300], main: brand[500], dark: brand[700], contrastText: brand[50] },
    grey: gray,
    // By this contrast, texts on a filled colour turn dark or white.
    contrastThreshold: 4.5,
  },
  shape: { borderRadius: 8 },
  shadows: mode === 'dark' ? shadowsWith(0.7, 0.8) : shadowsWith(0.07, 0.07),
});
