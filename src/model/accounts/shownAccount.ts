import type { BrokerAccount, ShownAccount } from '../records';

export const shownAccount = ({
  id,
  role,
  tag,
  brokerName,
  interactiveUserId,
  marketUserId,
  client_code,
  copyTradeStatus,
}: BrokerAccount): ShownAccount => ({
  id,
  role,
  tag,
  brokerName,
  interactiveUserId,
  marketUserId,
  client_code,
  copyTradeStatus,
});
