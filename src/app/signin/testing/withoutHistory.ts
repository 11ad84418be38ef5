import { vi } from 'vitest';

/** For `vi.mock` of the model's page half: jsdom has no database for the history. */
export const withoutHistory = async (original: () => Promise<object>) => ({
  ...(await original()),
  deleteMtmDatabase: vi.fn(async () => {}),
  saveErrorNotification: vi.fn(),
});
