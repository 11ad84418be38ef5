import { useQuery } from '@tanstack/react-query';
import { type AccountFunds, balanceKey, tradeBookKey } from '../execution';
import type { ApiReply } from '../gateway';
import { type BrokerAccount, BrokersAlias, isOn, PAPER_ACCOUNT_ID } from '../model';
import { askBroker } from '../shell/gateway/page';

/** The day's trades of one account, as its broker answers them. */
const fetchTradeBook = (broker: BrokerAccount): Promise<ApiReply> =>
  askBroker('fetchXtsTradeBook', { reqPayload: { clientId: broker.client_code }, broker });

/** Paper trades have no book of their own: they stand in the order book. */
export const useXtsTradeBook = (broker: BrokerAccount) => {
  const isPaper = Boolean(broker.isPaperTrade) || broker.brokerName === BrokersAlias.PAPERTRADE;
  const hasAddress = broker.brokerName !== BrokersAlias.XTS || Boolean(broker.InteractiveUrl);
  return useQuery({
    queryKey: tradeBookKey(isPaper ? PAPER_ACCOUNT_ID : broker.id),
    queryFn: () => fetchTradeBook(broker),
    enabled: !isPaper && hasAddress && Boolean(broker.token),
  });
};

const fundsHolder = (broker: BrokerAccount): string | undefined => {
  if (isOn(broker.isDealerClient)) return broker.marketUserId || broker.interactiveUserId;
  return isOn(broker.isBalanceForClient) ? broker.client_code : broker.interactiveUserId;
};

interface XtsFunds {
  result?: { BalanceList?: { limitObject?: AccountFunds }[] };
}

/** The funds of one account: XTS's limits, or the whole answer of any other broker. */
const fetchBalance = async (broker: BrokerAccount): Promise<AccountFunds> => {
  const reply = await askBroker('fetchXtsBalance', { reqPayload: { userId: fundsHolder(broker) }, broker });
  if (broker.brokerName !== BrokersAlias.XTS) return { ...reply };
  return (reply.data as XtsFunds | null)?.result?.BalanceList?.[0]?.limitObject ?? {};
};

export const useXtsBalance = (broker: BrokerAccount) =>
  useQuery({
    queryKey: balanceKey(broker.id),
    queryFn: () => fetchBalance(broker),
    enabled: Boolean(broker.token?.interactive_token) && broker.brokerName !== BrokersAlias.PAPERTRADE,
  });
