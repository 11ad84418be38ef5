import { InstrumentIDs } from '../../model';
import type { SelectedChain } from '../strikeMap';
import { useXtsSubscription } from '../xts/feed';
import { useOptionInstruments } from '../xts/optionInstruments';
import { useRefusedPositions } from '../xts/refusedPositions';
import { useSubscribeInstrument } from '../xts/subscriptions';

export const useXtsBroker = (chain: SelectedChain): void => {
  useSubscribeInstrument(InstrumentIDs[chain.instrumentName]);
  useXtsSubscription();
  useRefusedPositions();
  useOptionInstruments(chain);
};
