import { useExitMultiplePositions } from '../../../execution/page';
import { feedIndexIds, readQuote, syntheticFuturesPriceKey } from '../../../marketdata';
import { type InstrumentId, setting, userSettingsKey } from '../../../model';
import { useInstrumentStoreContext, useOrderStoreContext } from '../../../model/page';
import type { AtmEntryRule } from '../../records';
import { exactSum } from '../../typedNumbers';
import { useIsAtmNow } from '../atmLimits/useAtmLimits';
import type { SendLegs } from '../orderLegs';
import { type SelectedContract, useSelectedContract } from '../selectedContract';
import type { EntryMarket } from './entryLegs';

/** What the ATM, multi-leg and time-based entries ask of the page. */
export interface EntryPage {
  contract: SelectedContract;
  /** The call and the put at the ATM strike; 0 while unknown. */
  atmIds: readonly [InstrumentId, InstrumentId];
  isAtmNow?: () => boolean;
  orderQuantity: number;
  hedgeFlag: boolean;
  hedgeDistance: number;
  send: SendLegs;
}

export const useEntryPage = (): EntryPage => {
  const contract = useSelectedContract();
  const isAtmNow = useIsAtmNow();
  const { strikePriceMapper: strikes } = useInstrumentStoreContext();
  const { orderQuantity, hedgeFlag, hedgeDistance } = useOrderStoreContext();
  const { mutateAsync: send } = useExitMultiplePositions();
  const idOf = (type: string) => strikes.get(contract.atmStrike + type) ?? 0;
  const atmIds = [idOf('CE'), idOf('PE')] as const;
  return { contract, atmIds, isAtmNow, orderQuantity, hedgeFlag, hedgeDistance, send };
};

export const entryMarketOf = ({ contract, hedgeDistance }: EntryPage): EntryMarket => ({
  contract,
  hedging: {
    settings: contract.cache.getQueryData(userSettingsKey),
    underlying: contract.underlying,
    distance: Number(hedgeDistance),
  },
});

export const isSellFirst = ({ contract }: EntryPage): boolean =>
  setting(contract.cache.getQueryData(userSettingsKey), 'isSellFirst');

/** The price that a rule watches, as it is now; 0 while there is none. */
export const watchedPrice = (
  { contract, atmIds, isAtmNow }: EntryPage,
  entryType: AtmEntryRule['entryType'],
): number => {
  const { cache, brokerKind, underlying } = contract;
  if (entryType === 'SPOT') return readQuote(cache, feedIndexIds(brokerKind)[underlying] ?? 0) ?? 0;
  if (entryType === 'SYNT_FUT') return Number(cache.getQueryData(syntheticFuturesPriceKey)) || 0;
  if (isAtmNow?.() === false) return 0;
  const [call, put] = atmIds.map((id) => readQuote(cache, id));
  return call && put ? exactSum(call + put) : 0;
};
