import { generateAtmOptionsCallPut, generateStrikePriceList } from '../../model';

const OFFSETS = 20;
const STRIKES = 40;

/** Labels by rising strike. A form in which one label stands for call and put alike offers those of the call. */
export const OFFSET_LABELS = {
  CE: generateAtmOptionsCallPut(OFFSETS, 'CE'),
  PE: generateAtmOptionsCallPut(OFFSETS, 'PE'),
};

export const strikesAround = (atmStrike: number, underlying: string): string[] =>
  generateStrikePriceList(atmStrike, underlying, STRIKES).map(String);
