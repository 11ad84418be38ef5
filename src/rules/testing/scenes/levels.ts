import type { UserSettings } from '../../../model';
import { scheduleExit } from '../scheduleExit';
import { symbolOf } from './brokers';
import type { LevelKind } from './program';
import type { Scene } from './scene';

/** The share of the position that a level closes; an "Away" moves all of it to the next strike. */
export type LevelPart = 1 | 0.5 | 0.25 | 'Away';

const codeOf = (level: LevelKind, part: LevelPart): string => {
  if (level === 'MTM limit') return String(part);
  const fraction = part === 'Away' || part === 1 ? '1' : `1/${1 / part}`;
  if (level === 'spot level') return fraction;
  return fraction + (part === 'Away' ? ' Away1' : ' E');
};

const DUE_IN_SECONDS = 3;

/** Sets a level on an option that has been sold, beyond the present price. */
export const setLevel = (
  { act, price, saveSettings }: Scene,
  { level, option, part }: { level: LevelKind; option: string; part: LevelPart },
) => {
  if (level === 'scheduled exit') {
    act(() => scheduleExit(Number(part) * 100, DUE_IN_SECONDS));
    return;
  }
  const value = {
    'stop loss': Math.round(price(option) + 10),
    target: Math.round(price(option) - 10),
    'spot level': 30,
    'MTM limit': 1000,
  }[level];
  const saved = act((page) => page.setLevel(level, symbolOf(option), value, codeOf(level, part)));
  if (level === 'MTM limit') saveSettings({ predefined_mtm_sl: saved ?? null });
};

/** How far the next level lies from the first, so that the same price does not reach both. */
const NEXT_AWAY = 10;

/** The settings that give the rest of a position its next level, which closes this part of it. */
export const nextLevel = (level: LevelKind, part: 1 | 0.5): UserSettings => {
  const qty = part === 1 ? '1 E' : '1/2 E';
  return level === 'target'
    ? { predefined_target: NEXT_AWAY, target_quantity: qty }
    : { predefined_sl: NEXT_AWAY, sl_quantity: qty };
};

/** Moves the market past a level, or past a later one with the next `step`. A scheduled exit's time comes by itself. */
export const passLevel = ({ market, moveTo }: Scene, level: LevelKind, step = 1) => {
  if (level === 'MTM limit') market.setVolatility({ NIFTY: 0.12 + step * 0.1 });
  else if (level !== 'scheduled exit') moveTo(24_500 + step * (level === 'target' ? -100 : 100));
};
