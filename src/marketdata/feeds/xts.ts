import { InstrumentIDs } from '../../model';
import type { SelectedChain } from '../strikeMap';
import { useXtsSubscription } from '../xts/feed';
import { useOptionInstruments } from '../xts/optionInstruments';
import { useQuoteRenewal } from '../xts/quotes';
import { useRefusedOptions } from '../xts/refusedOptions';
import { useSubscribeInstrument } from '../xts/subscriptions';

export const useXtsBroker = (chain: SelectedChain): void => {
  useSubscribeInstrument(InstrumentIDs[chain.instrumentName]);
  useXtsSubscription();
  useQuoteRenewal();
  useRefusedOptions();
  useOptionInstruments(chain);
};
