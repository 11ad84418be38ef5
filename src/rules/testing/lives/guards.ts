/**
 * What can be set to close a position by itself. "move": a stop loss that opens the next strike as well; "settings": the
 * stop loss that they give every position.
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
/** "own limit": the MTM stop loss of the family account, which takes only that account out. */
export type Guard = (typeof guards)[number] | 'own limit';
