import { intoTradingHours } from '../../model';

/** A time while it is edited. Its sections are hour, minute, second and the half of the day. */
export interface TimeEdit {
  time: string;
  section: number;
  /** The first digit of the section, while the second may follow. */
  digit?: string;
}

const HALF = 3;

export const sectionAt = (place: number): number => Math.min(Math.floor(place / 3), HALF);

const withSection = ({ time, section }: TimeEdit, value: string | number): string => {
  const text = time.slice(0, section * 3) + String(value).padStart(2, '0') + time.slice(section * 3 + 2);
  return intoTradingHours(text) ?? time;
};

const step = (edit: TimeEdit, by: number): TimeEdit => {
  const { time, section } = edit;
  if (section === HALF) return { section, time: withSection(edit, time.endsWith('AM') ? 'PM' : 'AM') };
  const count = section === 0 ? 12 : 60;
  const value = Number(time.slice(section * 3, section * 3 + 2));
  return { section, time: withSection(edit, (value + by + count) % count) };
};

const typeDigit = (edit: TimeEdit, digit: string): TimeEdit => {
  const { section } = edit;
  // A user who types 14 means 2 in the afternoon.
  const largest = section === 0 ? 19 : 59;
  const both = Number(`${edit.digit}${digit}`);
  if (both <= largest) {
    const value = section === 0 && both > 12 ? both - 12 : both;
    return { time: withSection(edit, value), section: section + 1 };
  }
  const time = section === 0 && digit === '0' ? edit.time : withSection(edit, digit);
  return Number(digit) * 10 > largest ? { time, section: section + 1 } : { time, section, digit };
};

/** What a key makes of the time; nothing for a key that the field leaves to others. */
export const editTime = (edit: TimeEdit, key: string): TimeEdit | undefined => {
  const { time, section } = edit;
  if (/^\d$/.test(key)) return section === HALF ? edit : typeDigit(edit, key);
  if (/^[ap]$/i.test(key)) return { section: HALF, time: withSection({ time, section: HALF }, `${key}M`) };
  if (key === 'ArrowUp' || key === 'ArrowDown') return step(edit, key === 'ArrowUp' ? 1 : -1);
  if (key === 'ArrowLeft' || key === 'Backspace') return { time, section: Math.max(section - 1, 0) };
  // After two digits the next section is open already.
  if (key === 'ArrowRight' || (edit.digit && key === ':'))
    return { time, section: Math.min(section + 1, HALF) };
  return key.length === 1 || key === 'Delete' ? edit : undefined;
};
