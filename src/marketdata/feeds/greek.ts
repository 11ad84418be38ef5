import type { GreekInstrument } from '../../model';
import { type SelectedChain, type StrikeSource, useStrikeMap } from '../strikeMap';

const strikes: StrikeSource<GreekInstrument> = {
  list: ({ greekInstruments }) => greekInstruments,
  option: (row) => {
    const [, , type = '', strike] = row.Description.split(' ');
    return { strike: Number(strike), type, id: Number(row.ExchangeToken) };
  },
  reach: { CE: { below: 10, above: 70 }, PE: { below: 70, above: 10 } },
};

export const useGreekBroker = (chain: SelectedChain): void => useStrikeMap(strikes, chain);

/** Kambala lists its options as Greek does. */
export const kambalaStrikes: StrikeSource<GreekInstrument> = {
  ...strikes,
  list: ({ kambalaInstruments }) => kambalaInstruments,
};
