import { enqueueSnackbar } from 'notistack';
import { type BrokerAccount, freshKey } from '../../../model';
import { orderLabel } from '../../accounts/orderLabel';
import type { Position } from '../underway/accountOrders';

const lastNamed = new Map<string, number>();

/**
 * Names what a family account holds where no exit can be copied to it. An exit of everything and that of the one option
 * may both find the same: it is named once for an exit that began at `exitedAt`, on the page's clock.
 */
export const nameApart = (account: BrokerAccount, held: readonly Position[], exitedAt: number): void => {
  const news = held.filter(({ tradingSymbol }) => {
    const key = `${account.id} ${tradingSymbol}`;
    const isNews = (lastNamed.get(key) ?? Number.NEGATIVE_INFINITY) < exitedAt;
    if (isNews) lastNamed.set(key, performance.now());
    return isNews;
  });
  if (news.length === 0) return;
  const brokerId = orderLabel(account);
  const list = news.map(({ netQuantity, tradingSymbol }) => `${netQuantity} ${tradingSymbol}`).join(', ');
  const notice = `${brokerId} : holds ${list}, which the primary account does not. It got no exit.`;
  enqueueSnackbar(notice, { variant: 'error', brokerId, key: freshKey() });
};
