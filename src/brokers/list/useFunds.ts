import { useQueryClient } from '@tanstack/react-query';
import { getMargins } from '../../execution/page';
import type { BrokerAccount } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';

/** What multipliers are worked out from. */
export const useFunds = () => {
  const cache = useQueryClient();
  const { primaryBroker, indexContractExpirations } = useInstrumentStoreContext();
  const totalOf = ({ id, masterId = id, brokerName }: BrokerAccount): number =>
    Number(getMargins(cache, { id: masterId, brokerName }).total) || 0;
  return { primaryTotal: totalOf(primaryBroker), totalOf, indexContractExpirations };
};
