import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { type BrokerAccount, isOn } from '../../model';
import { orderLabel } from '../placement/decideOrders';
import { type ListedOrder, orderBookOf, quantityOnItsWay } from '../placement/ordersOnTheirWay';
import { takeSnapshot } from '../placement/snapshot';
import { copiedSymbol } from '../placement/ticket';
import { rowsToCome } from './exitWhatComes';
import { type Position, positionOf } from './positionActions';

type Choose = (rows: Position[]) => Position[];

let notices = 0;

const name = (account: BrokerAccount, notice: string): void => {
  const brokerId = orderLabel(account);
  const key = `not-exited-${++notices}`;
  enqueueSnackbar(`${brokerId} : ${notice}`, { variant: 'error', brokerId, key });
};

/** An order that nobody sends now, and that would open a position or enlarge one. */
const isRestingEntry = (cache: QueryClient, { id }: BrokerAccount, held: Position[]) => {
  const netOf = (symbol: string) => held.find((row) => row.tradingSymbol === symbol)?.netQuantity ?? 0;
  return ({ tradingSymbol, side }: ListedOrder): boolean =>
    netOf(tradingSymbol) * (side === 'BUY' ? 1 : -1) >= 0 &&
    quantityOnItsWay(cache, id, tradingSymbol, side) === 0;
};

const nameRestingEntries = async (cache: QueryClient, account: BrokerAccount, choose: Choose) => {
  const book = orderBookOf(cache, account.id);
  const isResting = isRestingEntry(cache, account, rowsToCome(cache, account.id, 'entries'));
  // The page's book may be a little behind, so the broker's own has the last word.
  if (!book?.open().some(isResting)) return;
  const isMeant = ({ tradingSymbol }: ListedOrder) => choose([positionOf(tradingSymbol, 1)]).length > 0;
  const orders = ((await book.readOpen()) ?? []).filter((order) => isResting(order) && isMeant(order));
  if (orders.length === 0) return;
  const list = orders.map(({ side, unfilled, tradingSymbol }) => `${side} ${unfilled} ${tradingSymbol}`);
  name(account, `${list.join(', ')} waits at the broker and may still open a position.`);
};

/**
 * After an exit of everything. What only a family account holds has no exit, for the primary has none to copy, and an
 * order that rests is left alone: both are named.
 */
export const nameNotExited = (
  cache: QueryClient,
  primary: BrokerAccount,
  choose: Choose,
  exited: readonly Position[],
): void => {
  const market = takeSnapshot(cache);
  if (market.isPaperMode) return;
  const options = [...exited, ...rowsToCome(cache, primary.id, 'entries')];
  for (const account of market.accounts) {
    if (!isOn(account.copyTradeStatus) || market.stopped[account.id]) continue;
    const copied = options.map(({ tradingSymbol }) => copiedSymbol({ tradingSymbol }, account, market));
    const own = choose(rowsToCome(cache, account.id, 'all')).filter(
      ({ tradingSymbol }) => !copied.includes(tradingSymbol),
    );
    const list = own.map(({ tradingSymbol, netQuantity }) => `${netQuantity} ${tradingSymbol}`).join(', ');
    if (list) name(account, `holds ${list}, which the primary account does not. It got no exit.`);
    void nameRestingEntries(cache, account, choose);
  }
};
