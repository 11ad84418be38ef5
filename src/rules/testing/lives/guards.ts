/** What can be set to close a position by itself. "settings": the stop loss that they give every position. */
export const guards = ['stop loss', 'stop loss', 'target', 'MTM limit', 'settings'] as const;
export type Guard = (typeof guards)[number];
