import type { Contract } from '../market/contracts';
import type { Spot } from '../market/market';

/** Where an instrument trades: on one of the two exchanges, as an index or share or as an option on it. */
export interface Place {
  exchange: 'NSE' | 'BSE';
  isSpot: boolean;
}

const bseIndices = ['SENSEX', 'BANKEX'];

export const placeOf = (instrument: Contract | Spot): Place =>
  'value' in instrument
    ? { exchange: bseIndices.includes(instrument.name) ? 'BSE' : 'NSE', isSpot: true }
    : { exchange: instrument.underlying.exchange, isSpot: false };
