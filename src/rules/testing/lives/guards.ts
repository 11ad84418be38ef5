import type { UserSettings } from '../../../model';

/**
 * What can be set to close a position by itself. "move": a stop loss that opens the next strike as well; "settings":
 * the stop loss that the settings give every position.
 */
export const guards = [
  'stop loss',
  'stop loss',
  'move',
  'target',
  'spot level',
  'MTM limit',
  'ATM limit',
  'settings',
] as const;
/** Levels for half of the position, whose rest gets the next one from the settings at the hit; and a scheduled exit. */
export const widerGuards = ['half', 'half target', 'schedule'] as const;
/** "own limit": the MTM stop loss of the family account, which exits only that account. */
export type Guard = (typeof guards)[number] | (typeof widerGuards)[number] | 'own limit';

/** The settings that a guard needs. */
export const settingsOf: Partial<Record<Guard, UserSettings>> = {
  settings: { predefined_sl: 20 },
  half: { predefined_sl: 20 },
  'half target': { predefined_target: 5 },
};
