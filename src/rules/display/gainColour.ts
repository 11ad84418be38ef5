import type { Theme } from '@mui/material/styles';
import { green, red } from '../../ui/page';

/** The colour of money won or lost, for `sx`. */
export const gainColour =
  (gain: number) =>
  ({ palette }: Theme): string =>
    (gain < 0 ? red : green).E1(palette.mode);
