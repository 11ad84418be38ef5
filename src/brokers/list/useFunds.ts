import { useQueryClient } from '@tanstack/react-query';
import { getMargins } from '../../execution/page';
import type { BrokerAccount } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';

/** The funds and contracts from which multipliers are worked out. */
export const useFunds = () => {
  const cache = useQueryClient();
  const { primaryBroker, indexContractExpirations } = useInstrumentStoreContext();
  const totalOf = ({ id, masterId = id, brokerName }: BrokerAccount): number =>
    Number(getMargins(cache, { id: masterId, brokerName }).total) || 0;
  return { primaryTotal: totalOf(primaryBroker), totalOf, indexContractExpirations };
};
