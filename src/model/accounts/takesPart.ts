import type { BrokerAccount } from '../records';
import { isOn } from '../user/settingValues';

/** Whether the trader has the account switched on. Otherwise it gets no orders, copies nothing and has no stream. */
export const takesPart = ({ copyTradeStatus }: Pick<BrokerAccount, 'copyTradeStatus'>): boolean =>
  isOn(copyTradeStatus);
