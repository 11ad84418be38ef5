import { enqueueSnackbar } from 'notistack';
import { PAPER_ACCOUNT_ID } from '../../model';
import type { FlowResult, OrderExecutor, OrderLeg } from '../records';
import { type FlowPage, isOnPaper, OrderRun } from './runExecutors';

interface Roll extends FlowPage {
  buys: { leg: OrderLeg; orders: OrderExecutor[] }[];
  /** The orders of each sold leg. */
  makeSells: () => OrderExecutor[][];
  /** What is sold, for the notice of a paper roll that does not get that far. */
  sold: OrderLeg[];
}

let unsoldNotices = 0;

const reportUnsold = (brokerId: string, orders: string[]): void => {
  const notice = `${brokerId} : ${orders.join(', ')} not sold, because the buy before it did not go through.`;
  enqueueSnackbar(notice, { variant: 'error', brokerId, key: `unsold-${++unsoldNotices}` });
};

/** Buys all that the roll has for an account. Answers whether each leg gave an order there, and all went through. */
const buyOn = async (accountId: number, { buys }: Roll, run: OrderRun): Promise<boolean> => {
  const isMeant = ({ positionBroker }: OrderLeg) =>
    !positionBroker || positionBroker.id === accountId || accountId === PAPER_ACCOUNT_ID;
  const legs = buys
    .filter(({ leg }) => isMeant(leg))
    .map(({ orders }) => orders.filter(({ brokerId }) => brokerId === accountId));
  const isThrough = await run.all(legs.flat());
  return isThrough && legs.every((orders) => orders.length > 0);
};

const rollLive = async (roll: Roll, run: OrderRun): Promise<void> => {
  const sells = run.expectOrders(roll.makeSells());
  const accounts = new Set(
    [...roll.buys.flatMap(({ orders }) => orders), ...sells].map(({ brokerId }) => brokerId),
  );
  const rollOn = async (accountId: number) => {
    const own = sells.filter(({ brokerId }) => brokerId === accountId);
    if (await buyOn(accountId, roll, run)) return void (await run.all(own));
    if (!own[0]) return;
    run.drop(own);
    reportUnsold(
      own[0].label,
      own.map(({ quantity, tradingSymbol }) => `${quantity} ${tradingSymbol}`),
    );
  };
  await Promise.all([...accounts].map(rollOn));
};

/** A paper order starts when its executor is made. */
const rollOnPaper = async (roll: Roll, run: OrderRun): Promise<void> => {
  if (await buyOn(PAPER_ACCOUNT_ID, roll, run))
    return void (await run.all(run.expectOrders(roll.makeSells())));
  const unsold = roll.sold.map(
    ({ netQuantity, tradingSymbol }) => `${Math.abs(netQuantity)} ${tradingSymbol}`,
  );
  if (unsold.length > 0) reportUnsold('PaperTrade', unsold);
};

/** On each account the sells wait for all its buys: without them it would be short at both strikes. */
export const runRoll = async (roll: Roll): Promise<FlowResult> => {
  const run = new OrderRun(roll);
  run.expectOrders(roll.buys.map(({ orders }) => orders));
  await (isOnPaper(roll.cache) ? rollOnPaper : rollLive)(roll, run);
  return run.end();
};
