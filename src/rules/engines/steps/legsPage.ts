import { useQueryClient } from '@tanstack/react-query';
import { useExitMultiplePositions } from '../../../execution/page';
import { type PriceLegs, usePriceLegs } from '../../../marketdata/page';
import type { BrokersAlias, InstrumentId, TradingSymbol } from '../../../model';
import { getExchangeId, useInstrumentStoreContext } from '../../../model/page';
import type { StepPage } from './ruleSteps';

/** What the rules with legs of their own ask of the page. */
export interface LegsPage extends StepPage {
  brokerKind: BrokersAlias;
  priceLegs: PriceLegs;
}

export const useLegsPage = (): LegsPage => {
  const cache = useQueryClient();
  const { mutateAsync: send } = useExitMultiplePositions();
  const { thirdPartyBroker: brokerKind } = useInstrumentStoreContext();
  return { cache, send, brokerKind, priceLegs: usePriceLegs() };
};

/** Looks the options up at the primary broker and has them priced. Those that it does not list get the id 0. */
export const findAndPrice = async (
  { brokerKind, priceLegs }: Pick<LegsPage, 'brokerKind' | 'priceLegs'>,
  symbols: readonly TradingSymbol[],
): Promise<Map<TradingSymbol, InstrumentId>> => {
  const legs = await Promise.all(
    symbols.map(async (tradingSymbol) => ({
      tradingSymbol,
      instrumentId: (await getExchangeId(tradingSymbol, brokerKind)) || 0,
    })),
  );
  priceLegs(legs);
  return new Map(legs.map(({ tradingSymbol, instrumentId }) => [tradingSymbol, instrumentId]));
};
