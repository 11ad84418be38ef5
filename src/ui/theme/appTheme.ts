import { alpha, type ThemeOptions } from '@mui/material/styles';
import type { ThemeMode } from '../../model';
import { brand } from './colours';
import { dataDisplayOverrides } from './dataDisplay';
import { feedbackOverrides } from './feedback';
import { inputsOverrides } from './inputs';
import { navigationOverrides } from './navigation';
import { getPaletteTheme } from './palette';
import { surfacesOverrides } from './surfaces';
import './inter.css';

/** The options from which every window builds its theme; the same for a mode every time. */
export const getAppTheme = (mode: ThemeMode): ThemeOptions => ({
  ...getPaletteTheme(mode),
  typography: { fontFamily: "'Inter', sans-serif", fontSize: 12 },
  focusVisible: {
    outlineWidth: 3,
    outlineOffset: 1,
    outlineColor: alpha(brand[mode === 'dark' ? 300 : 500], 0.5),
  },
  components: {
    ...inputsOverrides,
    ...dataDisplayOverrides,
    ...feedbackOverrides,
    ...navigationOverrides,
    ...surfacesOverrides,
  },
});
