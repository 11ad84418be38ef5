import { alpha } from '@mui/material/styles';
import { colorSchemeDark, colorSchemeLight, themeQuartz } from 'ag-grid-community';
import type { ThemeMode } from '../../model';
import { brand, gray } from '../../ui/page';

const common = {
  spacing: 7,
  fontFamily: 'inherit',
  fontSize: 13,
  headerFontWeight: 600,
  headerHeight: 32,
  rowHeight: 38,
  wrapperBorder: false,
  wrapperBorderRadius: 0,
  cellHorizontalPadding: 10,
  accentColor: brand[500],
};

const lightModeTheme = themeQuartz.withPart(colorSchemeLight).withParams({
  ...common,
  backgroundColor: '#fff',
  foregroundColor: gray[800],
  headerBackgroundColor: gray[50],
  headerTextColor: gray[600],
  rowHoverColor: alpha(gray[400], 0.14),
  borderColor: alpha(gray[800], 0.14),
});

const darkModeTheme = themeQuartz.withPart(colorSchemeDark).withParams({
  ...common,
  backgroundColor: gray[800],
  foregroundColor: gray[50],
  headerBackgroundColor: gray[700],
  headerTextColor: gray[400],
  rowHoverColor: alpha(gray[400], 0.12),
  borderColor: alpha(gray[300], 0.14),
});

export const gridThemeOf = (mode: ThemeMode) => (mode === 'dark' ? darkModeTheme : lightModeTheme);
