import type { QueryClient } from '@tanstack/react-query';
import { type BrokersAlias, type InstrumentId, primaryBrokerKey, type TradingSymbol } from '../../model';
import { getExchangeId } from '../../model/page';
import { stories } from '../accounts/stories';

/**
 * An option's id at the primary's broker, whose prices orders go by; 0 if it is unknown. An expired option is no longer
 * listed, but the primary's position still has the id.
 */
export const feedIdOf = async (
  cache: QueryClient,
  tradingSymbol: TradingSymbol,
  brokerName: BrokersAlias,
): Promise<InstrumentId> => {
  const listed = await getExchangeId(tradingSymbol, brokerName);
  if (listed) return listed;
  const { id = 0 } = cache.getQueryData(primaryBrokerKey) ?? {};
  const held = stories.read(cache, id)?.data.find((row) => row.tradingSymbol === tradingSymbol);
  return held?.instrumentId ?? 0;
};
