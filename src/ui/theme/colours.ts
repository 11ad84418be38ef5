import type { ThemeMode } from '../../model';

const scale = <Step extends number>(
  hue: number,
  steps: Record<Step, readonly [saturation: number, lightness: number]>,
) => {
  const colours = {} as Record<Step, string>;
  for (const step in steps) {
    const [saturation, lightness] = steps[step];
    colours[step] = `hsl(${hue}, ${saturation}%, ${lightness}%)`;
  }
  return colours;
};

const byMode = (dark: string, light: string) => (mode: ThemeMode) => (mode === 'dark' ? dark : light);

export const brand = scale(210, {
  50: [100, 95],
  100: [100, 92],
  200: [100, 80],
  300: [100, 65],
  400: [98, 48],
  500: [98, 42],
  600: [98, 55],
  700: [100, 35],
  900: [100, 21],
});

export const gray = scale(220, {
  50: [35, 97],
  100: [30, 94],
  200: [20, 88],
  300: [20, 80],
  400: [20, 65],
  500: [20, 42],
  600: [20, 35],
  700: [14, 13],
  800: [30, 6],
  900: [35, 3],
  1000: [40, 0],
});

/** E1 marks profit, calls and buying; E6 is the background of a buy quantity. */
export const green = {
  ...scale(120, {
    50: [80, 98],
    100: [75, 94],
    200: [75, 87],
    300: [61, 77],
    400: [44, 53],
    500: [59, 30],
    600: [70, 25],
    700: [75, 16],
    800: [84, 10],
    900: [87, 6],
  }),
  E1: byMode('#4CAF50', '#008000'),
  E6: byMode('#31b736ff', '#6fd46fff'),
};

export const orange = scale(24, {
  100: [95, 90],
  300: [88, 65],
  400: [85, 55],
  500: [90, 48],
  700: [92, 32],
  800: [94, 24],
  900: [95, 16],
});

/** E1 marks loss, puts and selling; E6 is the background of a sell quantity. */
export const red = {
  ...scale(0, {
    50: [100, 97],
    100: [92, 90],
    200: [94, 80],
    300: [90, 65],
    400: [90, 40],
    500: [90, 30],
    600: [91, 25],
    700: [94, 18],
    800: [95, 12],
    900: [93, 6],
  }),
  E1: byMode('#F44336', '#FF0000'),
  E6: byMode('#da392eff', '#fc756bff'),
};

export const derivativeType = { CE: green.E1, PE: red.E1 };

/** For texts that say CE or PE, where red would read as a loss. */
export const derivativeFont = { CE: green.E1, PE: byMode('#ffad35', '#d37f03') };

/** Palette colours as text: the palette's own main tones are too faint or too dark to read on the page. */
export const readable = {
  primary: byMode(brand[300], brand[500]),
  secondary: byMode(brand[300], brand[500]),
  info: byMode(brand[300], brand[500]),
  error: byMode(red[300], red[400]),
  warning: byMode(orange[400], orange[700]),
  success: byMode(green[400], green[500]),
};
