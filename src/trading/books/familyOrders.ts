import type { QueryClient } from '@tanstack/react-query';
import { closeSnackbar, enqueueSnackbar, type SnackbarKey } from 'notistack';
import { type OrderLeg, orderBookKey, shiftedSymbol } from '../../execution';
import {
  accountLabel,
  type BrokerAccount,
  brokerAccountsKey,
  netQuantityIn,
  ORDER_TAG,
  pause,
  positionsStoryKey,
  takesPart,
} from '../../model';
import { cancelledBy, isOpen, ordersIn, type ReportedOrder, rowsOf } from '../../orderupdates/page';

/** An order without a tag may be ours as well: not every broker sends the tag back. */
const mayBeOurs = ({ tag }: ReportedOrder): boolean => tag === '' || tag.startsWith(ORDER_TAG);

const LOOK_AGAIN_MS = 1000;

interface WaitingCopy {
  account: BrokerAccount;
  order: ReportedOrder;
}

const openOrdersAt = (cache: QueryClient, { id, brokerName }: BrokerAccount): ReportedOrder[] =>
  ordersIn(rowsOf(cache.getQueryData(orderBookKey(id))?.data, brokerName), brokerName).filter(isOpen);

/** The copies of the primary's order that still wait at the family accounts, and may fill. */
const copiesOf = (cache: QueryClient, primary: BrokerAccount, placed: ReportedOrder): WaitingCopy[] => {
  const { side, tradingSymbol } = placed;
  // An order from outside the program is copied only once it has filled.
  if (!mayBeOurs(placed) || !tradingSymbol) return [];
  const family = (cache.getQueryData(brokerAccountsKey)?.data ?? []).filter(
    (account) => takesPart(account) && account.id !== primary.id,
  );
  const copiesAt = (account: BrokerAccount): WaitingCopy[] => {
    const symbol = shiftedSymbol(account, tradingSymbol);
    const isCopy = (order: ReportedOrder) =>
      order.tradingSymbol === symbol && order.side === side && mayBeOurs(order);
    return openOrdersAt(cache, account)
      .filter(isCopy)
      .map((order) => ({ account, order }));
  };
  return family.flatMap(copiesAt);
};

/**
 * Shows a notice that names the accounts where a copy still waits, until no copy waits or the trader closes the notice.
 * A copy that is being cancelled is named only if its cancellation fails.
 */
export const nameCopies = async (
  cache: QueryClient,
  primary: BrokerAccount,
  placed: ReportedOrder,
  deed: 'cancelled' | 'changed',
): Promise<void> => {
  const text = `${placed.side} ${placed.tradingSymbol} was ${deed} at the primary alone.`;
  // A copy goes on waiting at an account that has been switched off meanwhile.
  const isWaiting = ({ account, order }: WaitingCopy) =>
    openOrdersAt(cache, account).some(({ id }) => id === order.id);
  const isLeft = ({ account, order }: WaitingCopy) => !cancelledBy(account, order.changeId);
  let shown: { names: string; key: SnackbarKey } | undefined;
  let isClosed = false;
  const show = (names: string) => {
    const last = shown;
    if (names === (last?.names ?? '')) return;
    shown = undefined;
    if (last) closeSnackbar(last.key);
    if (!names) return;
    const notice = `${text} Its copy still waits, and may fill, at: ${names}`;
    const onClose = () => {
      isClosed = shown?.key === key;
    };
    const key = enqueueSnackbar(notice, { variant: 'warning', persist: true, onClose });
    shown = { names, key };
  };
  let copies = copiesOf(cache, primary, placed);
  while (copies.length > 0 && !isClosed) {
    const accounts = copies.filter(isLeft).map(({ account }) => accountLabel(account));
    show([...new Set(accounts)].join(', '));
    await pause(LOOK_AGAIN_MS);
    copies = copies.filter(isWaiting);
  }
  show('');
};

/**
 * Decides where a failed order is placed again: at its own account alone, because the others have their own orders.
 * Only an exit of all that the primary holds goes to every account, and closes what each still has. What was an exit
 * stays one, so that it opens nothing once the position is closed.
 */
export const retriedLeg = (
  cache: QueryClient,
  { account, isPrimary, wasExit }: { account: BrokerAccount; isPrimary: boolean; wasExit: boolean },
  leg: OrderLeg,
): OrderLeg => {
  const story = cache.getQueryData(positionsStoryKey(account.id))?.data;
  const held = netQuantityIn(story, leg.tradingSymbol);
  const closes = leg.action === 'BUY' ? held < 0 : held > 0;
  return isPrimary && closes && leg.netQuantity >= Math.abs(held)
    ? { ...leg, isExit: true, isWhole: true }
    : { ...leg, isExit: closes || wasExit, positionBroker: account };
};
