import type { MtmRange, ProfitLocks } from '../rules/records';
import { homeFile, readFile, replaceFile } from './homeFile';

const profitLocksFile = () => homeFile('profit-locks.json');

const isRecord = (content: unknown): content is ProfitLocks =>
  typeof content === 'object' && content !== null && !Array.isArray(content);

export const readProfitLocks = (): ProfitLocks => {
  try {
    const content = readFile(profitLocksFile());
    return isRecord(content) ? content : {};
  } catch (error) {
    console.error('The profit locks could not be read:', error);
    return {};
  }
};

export const keepProfitLock = (accountId: number, range: MtmRange): void =>
  replaceFile(profitLocksFile(), { ...readProfitLocks(), [accountId]: range });
