import { type SelectedChain, useStrikeMap } from '../strikeMap';
import { kambalaStrikes } from './greek';

/** The prices come with the account's order updates. */
export const useKambalaBroker = (chain: SelectedChain): void => useStrikeMap(kambalaStrikes, chain);
