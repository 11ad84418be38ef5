import { InstrumentIDs } from '../../model';
import type { SelectedChain } from '../strikeMap';
import { useXtsSubscription } from '../xts/feed';
import { useOptionInstruments } from '../xts/optionInstruments';
import { useQuoteRenewal } from '../xts/quotes';
import { useRefusedPositions } from '../xts/refusedPositions';
import { useSubscribeInstrument } from '../xts/subscriptions';

export const useXtsBroker = (chain: SelectedChain): void => {
  useSubscribeInstrument(InstrumentIDs[chain.instrumentName]);
  useXtsSubscription();
  useQuoteRenewal();
  useRefusedPositions();
  useOptionInstruments(chain);
};
