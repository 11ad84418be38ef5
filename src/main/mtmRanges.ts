import type { MtmRange, MtmRanges } from '../rules/records';
import { homeFile, readFile, replaceFile } from './homeFile';

/** The name is from the time when the file kept only locked profits. */
const rangesFile = () => homeFile('profit-locks.json');

const isRecord = (content: unknown): content is MtmRanges =>
  typeof content === 'object' && content !== null && !Array.isArray(content);

export const readMtmRanges = (): MtmRanges => {
  try {
    const content = readFile(rangesFile());
    return isRecord(content) ? content : {};
  } catch (error) {
    console.error('The ranges of the MTM could not be read:', error);
    return {};
  }
};

export const keepMtmRange = (accountId: number, range: MtmRange): void =>
  replaceFile(rangesFile(), { ...readMtmRanges(), [accountId]: range });
