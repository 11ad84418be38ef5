import type { Theme } from '@mui/material/styles';
import type { CSSProperties } from 'react';
import type { OptionType, ThemeMode } from '../../model';
import type { OIRank } from './openInterest';

interface Tone {
  ground: number;
  border: number;
  color: string;
}

/** Opacities of background and border, and the text's colour, by option type, mode and rank. */
const tones: Record<OptionType, Record<ThemeMode, Record<OIRank, Tone>>> = {
  CE: {
    dark: {
      1: { ground: 0.42, border: 0.8, color: '#ffebee' },
      2: { ground: 0.25, border: 0.5, color: '#ffcdd2' },
      3: { ground: 0.14, border: 0.3, color: '#ef9a9a' },
    },
    light: {
      1: { ground: 0.28, border: 0.7, color: '#b71c1c' },
      2: { ground: 0.18, border: 0.45, color: '#c62828' },
      3: { ground: 0.09, border: 0.25, color: '#d32f2f' },
    },
  },
  PE: {
    dark: {
      1: { ground: 0.45, border: 0.8, color: '#e8f5e9' },
      2: { ground: 0.28, border: 0.5, color: '#c8e6c9' },
      3: { ground: 0.16, border: 0.3, color: '#a5d6a7' },
    },
    light: {
      1: { ground: 0.28, border: 0.7, color: '#1b5e20' },
      2: { ground: 0.18, border: 0.45, color: '#2e7d32' },
      3: { ground: 0.09, border: 0.25, color: '#388e3c' },
    },
  },
};

/** Red, green and blue. */
const hues: Record<OptionType, Record<ThemeMode, { ground: string; border: string }>> = {
  CE: {
    dark: { ground: '239, 83, 80', border: '239, 83, 80' },
    light: { ground: '211, 47, 47', border: '211, 47, 47' },
  },
  PE: {
    dark: { ground: '46, 125, 50', border: '76, 175, 80' },
    light: { ground: '46, 125, 50', border: '46, 125, 50' },
  },
};

const weights: Record<OIRank, number> = { 1: 700, 2: 600, 3: 500 };

/** Marks the three highest open interests of a side: many sold calls stand like a ceiling, many puts like a floor. */
export const getOIHeatmapStyle = (
  rank: OIRank | undefined,
  type: OptionType,
  { palette }: Pick<Theme, 'palette'>,
): CSSProperties => {
  const tone = rank && tones[type][palette.mode][rank];
  if (!tone) return { border: '1px solid transparent', borderRadius: 3 };
  const hue = hues[type][palette.mode];
  return {
    border: `1px solid rgba(${hue.border}, ${tone.border})`,
    borderRadius: 3,
    backgroundColor: `rgba(${hue.ground}, ${tone.ground})`,
    color: tone.color,
    fontWeight: weights[rank],
    transition: 'background-color 0.2s, border-color 0.2s',
  };
};
