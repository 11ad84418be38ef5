import { createTheme, getContrastRatio } from '@mui/material/styles';
import { describe, expect, it } from 'vitest';
import { getAppTheme } from './appTheme';
import { gray, readable } from './colours';

describe.each(['light', 'dark'] as const)('the %s theme', (mode) => {
  const { palette } = createTheme(getAppTheme(mode));
  const grounds = { page: palette.background.default, paper: palette.background.paper };

  it('is the same every time', () => {
    expect(getAppTheme(mode)).toEqual(getAppTheme(mode));
  });

  it.each(Object.entries(grounds))('has readable text on its %s', (_name, ground) => {
    const texts = {
      primary: palette.text.primary,
      secondary: palette.text.secondary,
      ...Object.fromEntries(Object.entries(readable).map(([name, colour]) => [name, colour(mode)])),
    };
    for (const [name, colour] of Object.entries(texts)) {
      expect(getContrastRatio(colour, ground), name).toBeGreaterThanOrEqual(4.5);
    }
  });

  it('has readable labels on filled buttons', () => {
    for (const name of ['error', 'success', 'warning'] as const) {
      const { main, contrastText } = palette[name];
      expect(getContrastRatio(contrastText, main), name).toBeGreaterThanOrEqual(4.5);
    }
    const filled = mode === 'dark' ? [gray[50], '#000'] : [gray[900], '#fff'];
    expect(getContrastRatio(filled[0]!, filled[1]!)).toBeGreaterThanOrEqual(4.5);
  });
});
