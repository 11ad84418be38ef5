import { enqueueSnackbar } from 'notistack';
import { PAPER_ACCOUNT_ID, primaryBrokerKey } from '../../model';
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

const reportUnsold = (brokerId: string, orders: string[], reason: string): void => {
  const notice = `${brokerId} : ${orders.join(', ')} not sold, because ${reason}.`;
  enqueueSnackbar(notice, { variant: 'error', brokerId, key: `unsold-${++unsoldNotices}` });
};

const NOT_BOUGHT = 'the buy before it did not go through';

/** The orders that each leg to be bought has given on an account. */
const buysOn = (accountId: number, { buys }: Roll): OrderExecutor[][] => {
  const isMeant = ({ positionBroker }: OrderLeg) =>
    !positionBroker || positionBroker.id === accountId || accountId === PAPER_ACCOUNT_ID;
  return buys
    .filter(({ leg }) => isMeant(leg))
    .map(({ orders }) => orders.filter(({ brokerId }) => brokerId === accountId));
};

const rollLive = async (roll: Roll, run: OrderRun): Promise<void> => {
  const sells = roll.makeSells();
  run.expectOrders(sells);
  const buysOfPrimary = buysOn(roll.cache.getQueryData(primaryBrokerKey)?.id ?? 0, roll);
  const drop = (orders: OrderExecutor[], reason: string) => {
    if (!orders[0]) return;
    run.drop(orders);
    const list = orders.map(({ quantity, tradingSymbol }) => `${quantity} ${tradingSymbol}`);
    reportUnsold(orders[0].label, list, reason);
  };
  const rollOn = async (accountId: number) => {
    const buys = buysOn(accountId, roll);
    const own = sells.map((orders) => orders.filter(({ brokerId }) => brokerId === accountId));
    // An account that has none of one option gives up the sale that goes with it, and not the whole roll.
    const hasPairs = buys.length === own.length;
    const isWithout = (bought: OrderExecutor[][], place: number) =>
      hasPairs ? bought[place]?.length === 0 : bought.some((orders) => orders.length === 0);
    // An account that is too small for the new option follows its primary out of the old one all the same.
    const isMissing = (place: number) =>
      isWithout(buys, place) &&
      (!own[place]?.every(({ isExit }) => isExit) || isWithout(buysOfPrimary, place));
    drop(own.filter((_, place) => isMissing(place)).flat(), 'nothing was left to buy back there');
    const due = own.filter((_, place) => !isMissing(place)).flat();
    if (await run.all(buys.flat())) await run.all(due);
    else drop(due, NOT_BOUGHT);
  };
  const accounts = [...roll.buys.flatMap(({ orders }) => orders), ...sells.flat()].map(
    ({ brokerId }) => brokerId,
  );
  await Promise.all([...new Set(accounts)].map(rollOn));
};

/** A paper order starts when its executor is made. */
const rollOnPaper = async (roll: Roll, run: OrderRun): Promise<void> => {
  const buys = buysOn(PAPER_ACCOUNT_ID, roll);
  if ((await run.all(buys.flat())) && buys.every((orders) => orders.length > 0))
    return void (await run.all(run.expectOrders(roll.makeSells())));
  const unsold = roll.sold.map(
    ({ netQuantity, tradingSymbol }) => `${Math.abs(netQuantity)} ${tradingSymbol}`,
  );
  if (unsold.length > 0) reportUnsold('PaperTrade', unsold, NOT_BOUGHT);
};

/** On each account the sells wait for all its buys: without them it would be short at both strikes. */
export const runRoll = async (roll: Roll): Promise<FlowResult> => {
  const run = new OrderRun(roll);
  run.expectOrders(roll.buys.map(({ orders }) => orders));
  await (isOnPaper(roll.cache) ? rollOnPaper : rollLive)(roll, run);
  return run.end();
};
