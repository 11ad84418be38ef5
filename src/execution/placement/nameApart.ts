import { enqueueSnackbar } from 'notistack';
import type { BrokerAccount } from '../../model';
import { orderLabel } from './decideOrders';
import { isNews } from './notifyThrottled';
import type { Position } from './ordersOnTheirWay';

let notices = 0;

/** Names what a family account holds and no exit can be copied to. The exits of all and of one option may both find it. */
export const nameApart = (account: BrokerAccount, held: readonly Position[]): void => {
  const news = held.filter(({ tradingSymbol }) => isNews(`apart ${account.id} ${tradingSymbol}`));
  if (news.length === 0) return;
  const brokerId = orderLabel(account);
  const list = news.map(({ netQuantity, tradingSymbol }) => `${netQuantity} ${tradingSymbol}`).join(', ');
  const notice = `${brokerId} : holds ${list}, which the primary account does not. It got no exit.`;
  enqueueSnackbar(notice, { variant: 'error', brokerId, key: `apart-${++notices}` });
};
