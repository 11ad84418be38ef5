import type { ThemeMode } from '../../../model';
import type { SeriesVisibility } from '../../records';

export const SERIES_COLORS = {
  straddle: '#f44336',
  atmShiftUp: '#f44336',
  atmShiftDown: '#00c853',
  spotDark: '#ffffff',
  spotLight: '#111111',
  synthetic: '#ab47bc',
  atmPercent: '#ff9800',
};

export type SeriesName = keyof SeriesVisibility;

export const colourOf = (name: SeriesName, mode: ThemeMode): string => {
  if (name === 'spot') return mode === 'dark' ? SERIES_COLORS.spotDark : SERIES_COLORS.spotLight;
  return SERIES_COLORS[name === 'atmShift' ? 'atmShiftDown' : name];
};

export const hasLeftScale = ({ spot, synthetic }: SeriesVisibility): boolean => spot || synthetic;
