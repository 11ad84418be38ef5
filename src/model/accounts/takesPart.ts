import type { BrokerAccount } from '../records';
import { isOn } from '../user/settingValues';

/** Whether the trader has the account switched on: the others get no order, copy nothing and are not listened to. */
export const takesPart = ({ copyTradeStatus }: Pick<BrokerAccount, 'copyTradeStatus'>): boolean =>
  isOn(copyTradeStatus);
