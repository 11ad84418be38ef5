import type { OrderLeg } from '../../../execution';
import { strikeLimitRefusal, useExitMultiplePositions } from '../../../execution/page';
import { feedIndexIds, readQuote, syntheticFuturesPriceKey } from '../../../marketdata';
import { setting, userSettingsKey } from '../../../model';
import { useOrderStoreContext } from '../../../model/page';
import { tellUntilClosed } from '../../../ui/page';
import type { AtmEntryRule } from '../../records';
import { useHasAtmSettled, useIsAtmOld, useSettledAtmPremium } from '../atmLimits/atmPremium';
import type { SendLegs } from '../orderLegs';
import { type SelectedContract, useSelectedContract } from '../selectedContract';
import type { EntryMarket } from './entryLegs';

/** What the ATM, multi-leg and time-based entries ask of the page. */
export interface EntryPage {
  contract: SelectedContract;
  /** The call and the put at the ATM strike together; 0 while that is unknown or moving. */
  atmPremium: () => number;
  /** Whether the ATM strike, from which other strikes are counted, has settled. */
  hasAtmSettled: () => boolean;
  /** Whether that strike may still be the one of before a wide gap. */
  isAtmOld: () => boolean;
  orderQuantity: number;
  hedgeFlag: boolean;
  hedgeDistance: number;
  send: SendLegs;
}

export const useEntryPage = (): EntryPage => {
  const contract = useSelectedContract();
  const atmPremium = useSettledAtmPremium();
  const hasAtmSettled = useHasAtmSettled();
  const isAtmOld = useIsAtmOld();
  const { orderQuantity, hedgeFlag, hedgeDistance } = useOrderStoreContext();
  const { mutateAsync: send } = useExitMultiplePositions();
  return { contract, atmPremium, hasAtmSettled, isAtmOld, orderQuantity, hedgeFlag, hedgeDistance, send };
};

export const entryMarketOf = ({ contract, hedgeDistance }: EntryPage): EntryMarket => ({
  contract,
  hedging: {
    settings: contract.cache.getQueryData(userSettingsKey),
    underlying: contract.underlying,
    distance: Number(hedgeDistance),
  },
});

/**
 * Whether an entry may go out. If the trader's strike limit refuses one of its legs, none goes out: the others alone
 * would be another trade. The entry is not tried again later, since the market would be another by then.
 */
export const mayEnter = ({ contract }: EntryPage, title: string, legs: readonly OrderLeg[]): boolean => {
  const refusal = strikeLimitRefusal(contract.cache, legs);
  if (refusal) tellUntilClosed(`${title} was not made: ${refusal}.`, 'error');
  return !refusal;
};

export const isSellFirst = ({ contract }: EntryPage): boolean =>
  setting(contract.cache.getQueryData(userSettingsKey), 'isSellFirst');

/** The price that a rule watches, as it is now; 0 while there is none. */
export const watchedPrice = (
  { contract, atmPremium }: EntryPage,
  entryType: AtmEntryRule['entryType'],
): number => {
  const { cache, brokerKind, underlying } = contract;
  if (entryType === 'SPOT') return readQuote(cache, feedIndexIds(brokerKind)[underlying] ?? 0) ?? 0;
  if (entryType === 'SYNT_FUT') return Number(cache.getQueryData(syntheticFuturesPriceKey)) || 0;
  return atmPremium();
};
