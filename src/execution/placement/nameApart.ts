import { enqueueSnackbar } from 'notistack';
import type { BrokerAccount } from '../../model';
import { orderLabel } from './decideOrders';
import type { Position } from './ordersOnTheirWay';

const QUIET_MS = 2000;

const lastNamed = new Map<string, number>();
let notices = 0;

/** Names what a family account holds and no exit can be copied to. The exits of all and of one option may both find it. */
export const nameApart = (account: BrokerAccount, held: readonly Position[]): void => {
  const present = performance.now();
  const news = held.filter(({ tradingSymbol }) => {
    const key = `${account.id} ${tradingSymbol}`;
    const isNews = present - (lastNamed.get(key) ?? Number.NEGATIVE_INFINITY) > QUIET_MS;
    if (isNews) lastNamed.set(key, present);
    return isNews;
  });
  if (news.length === 0) return;
  const brokerId = orderLabel(account);
  const list = news.map(({ netQuantity, tradingSymbol }) => `${netQuantity} ${tradingSymbol}`).join(', ');
  const notice = `${brokerId} : holds ${list}, which the primary account does not. It got no exit.`;
  enqueueSnackbar(notice, { variant: 'error', brokerId, key: `apart-${++notices}` });
};
