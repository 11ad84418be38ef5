import type { Theme } from '@mui/material/styles';
import { green, red } from '../../ui/page';

/** A class name that colours a cell. Thousands of cells change their colour, and a style for each would be too slow. */
export type Tone = 'profit' | 'loss' | undefined;

export const getPnlColor = (value: number): Tone => (value > 0 ? 'profit' : value < 0 ? 'loss' : undefined);

export const getColor = (optionType: string | undefined): Tone =>
  optionType === 'CE' ? 'profit' : optionType === 'PE' ? 'loss' : undefined;

export const differenceColor = (difference: number): Tone => getColor(difference < 0 ? 'PE' : 'CE');

export const toneStyles = ({ palette }: Theme) => ({
  '& .profit': { color: green.E1(palette.mode) },
  '& .loss': { color: red.E1(palette.mode) },
});
