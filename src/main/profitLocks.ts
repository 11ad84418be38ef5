import { homeFile, readFile, replaceFile } from './homeFile';

const profitLocksFile = () => homeFile('profit-locks.json');

const isRecord = (content: unknown): content is Record<string, unknown> =>
  typeof content === 'object' && content !== null && !Array.isArray(content);

/** For each account the day on which its profit was last locked by a stop loss. */
export const readProfitLocks = (): Record<string, string> => {
  try {
    const content = readFile(profitLocksFile());
    const entries = isRecord(content) ? Object.entries(content) : [];
    return Object.fromEntries(entries.map(([account, day]) => [account, String(day)]));
  } catch (error) {
    console.error('The profit locks could not be read:', error);
    return {};
  }
};

export const keepProfitLock = (accountId: number, day: string): void =>
  replaceFile(profitLocksFile(), { ...readProfitLocks(), [accountId]: day });
