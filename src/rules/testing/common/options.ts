import { readSymbol } from '../../../model';

/** Units of NIFTY. */
export const LOT = 65;

/**
 * On a drawn day no feature buys an option of the first contract, or of SENSEX, but to close it, or as a hedge far away; none
 * sells one of the second.
 */
export const [SOLD, BOUGHT] = ['NIFTY 11AUG2026', 'NIFTY 18AUG2026'];

const isHedge = (symbol: string) => {
  const { underlying, type, strike } = readSymbol(symbol);
  return underlying === 'NIFTY' && (strike - 24_500) * (type === 'CE' ? 1 : -1) > 650;
};
const openingSide = (symbol: string) => (symbol.startsWith(BOUGHT) || isHedge(symbol) ? 'BUY' : 'SELL');

export const isTurned = (symbol: string, net: number) => (openingSide(symbol) === 'BUY' ? net < 0 : net > 0);
export const opens = ({ symbol, side }: { symbol: string; side: string }) => side === openingSide(symbol);
