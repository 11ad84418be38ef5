import type { OptionType } from '../model';
import type { StrikeOffsetLabel } from './records';

/** The strike that an entry rule's label names. The label carries its own sign: "OTM+2", "ITM-1". */
export const strikeFromOffsetLabel = (
  label: StrikeOffsetLabel,
  atmStrike: number,
  interval: number,
  type: OptionType,
): number => {
  const steps = Number(label.match(/(?:OTM|ITM)([+-]?\d+)/)?.[1] ?? 0);
  return atmStrike + (type === 'CE' ? steps : -steps) * interval;
};

/** Whether a side of an entry rule has a strike. */
export const isValidStrikeValue = (value: string | number | null | undefined): boolean =>
  Boolean(value) && value !== '0' && value !== 'None';

/** Steps out of the money that a range check names. The word decides, not the sign: "ITM 2" and "ITM+2" are -2. */
export const parseRangeCheckOffset = (text: string): number => {
  const [, word, number = ''] = text.toUpperCase().match(/(OTM|ITM)\s*([+-]?\s*\d+)/) ?? [];
  const steps = Math.abs(Number(number.replace(/\s/g, '')));
  return word === 'ITM' ? 0 - steps : steps;
};
