import type { ZerodhaInstrument } from '../../model';
import { type SelectedChain, type StrikeSource, useStrikeMap } from '../strikeMap';

const strikes: StrikeSource<ZerodhaInstrument> = {
  list: ({ zerodhaInstruments }) => zerodhaInstruments,
  option: (row) => ({
    strike: Math.round(Number(row.strike)),
    type: row.instrument_type,
    id: Number(row.instrument_token),
  }),
  reach: { CE: { below: 80, above: 80 }, PE: { below: 80, above: 80 } },
};

/** The prices come with the account's order updates. */
export const useZerodhaBroker = (chain: SelectedChain): void => useStrikeMap(strikes, chain);
