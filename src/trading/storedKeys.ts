import { encipheredEntry } from '../model/storage/storedKey';

/** Share of the positions that the bulk bar acts on: a percentage or "custom". */
export const storedExitPercentage = encipheredEntry<number | 'custom'>('exitPercentage');

export const storedCustomQtyValue = encipheredEntry<string>('customQtyValue');
