import { readSymbol } from '../../../model';

/** Units in a lot of NIFTY. */
export const LOT = 65;

/**
 * On a drawn day, options of the first contract and of SENSEX are bought only to close them or as a hedge far away.
 * Options of the second contract are sold only to close them.
 */
export const [SOLD, BOUGHT] = ['NIFTY 11AUG2026', 'NIFTY 18AUG2026'];

const isHedge = (symbol: string) => {
  const { underlying, type, strike } = readSymbol(symbol);
  return underlying === 'NIFTY' && (strike - 24_500) * (type === 'CE' ? 1 : -1) > 650;
};
const openingSide = (symbol: string) => (symbol.startsWith(BOUGHT) || isHedge(symbol) ? 'BUY' : 'SELL');

export const isTurned = (symbol: string, net: number) => (openingSide(symbol) === 'BUY' ? net < 0 : net > 0);
export const opens = ({ symbol, side }: { symbol: string; side: string }) => side === openingSide(symbol);
