import type { QueryClient } from '@tanstack/react-query';
import { type BrokerAccount, brokerAccountsKey, PAPER_ACCOUNT_ID, takesPart } from '../../../model';
import { orderLabel } from '../../accounts/orderLabel';
import type { OrderSlice } from '../decide/decideOrders';
import { notifyThrottled } from './notifyThrottled';

/** Whether the account has been taken out of copying since its order was decided. */
export const isSwitchedOff = (cache: QueryClient, { id }: BrokerAccount): boolean => {
  const listed = cache.getQueryData(brokerAccountsKey)?.data.find((account) => account.id === id);
  return id !== PAPER_ACCOUNT_ID && !(listed && takesPart(listed));
};

export const nameSwitchedOff = ({
  account,
  tradingSymbol,
}: Pick<OrderSlice, 'account' | 'tradingSymbol'>): void => {
  const brokerId = orderLabel(account);
  const notice = `${brokerId} is switched off: its waiting orders for ${tradingSymbol} were not sent. It gets no exit for what it holds.`;
  notifyThrottled(notice, `leg ${account.id} ${tradingSymbol}`, { variant: 'warning', brokerId });
};
