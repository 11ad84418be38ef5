import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { type FlowResult, type OrderLeg, reconcileIsResetKey, shiftedSymbol } from '../../execution';
import { hasOrderedSince, isStopped, sideOrdersOf } from '../../execution/page';
import type { LogContext } from '../../gateway';
import {
  type BrokerAccount,
  now,
  PAPER_ACCOUNT_ID,
  primaryBrokerKey,
  setting,
  userSettingsKey,
} from '../../model';
import type { BrokerRow, Holding } from '../../orderupdates';
import { hasPendingOrders, readOrderBook, readPositions, settleUncopiedFills } from '../../orderupdates/page';
import {
  cachedOrderBook,
  cachedPositions,
  correctionsOf,
  needsReconcile,
  waitsForPendingOrders,
} from './cachedBooks';
import { openRows } from './corrections';
import { familyAccounts, isTradingOnPaper } from './family';
import { reportsOn } from './reconcileReports';

export type PlaceOrderLegs = (input: { orders: OrderLeg[]; logContext: LogContext }) => Promise<FlowResult>;

interface Pass {
  cache: QueryClient;
  primary: BrokerAccount;
  placeOrderLegs: PlaceOrderLegs;
  isAutoReconcile: boolean;
  /** Only such a pass asks the brokers and places orders. Any other reports what the page knows. */
  isCorrecting: boolean;
  /** When the reading of the primary began, by `performance.now()`. */
  since: number;
}

/** Nothing where the page does not know them; a broker that does not tell them fails. */
const positionsOf = async ({ cache, isCorrecting }: Pass, account: BrokerAccount) =>
  isCorrecting ? readPositions(cache, account) : cachedPositions(cache, account);

const orderBookOf = async ({ cache, isCorrecting }: Pass, account: BrokerAccount) =>
  isCorrecting ? readOrderBook(account).catch(() => undefined) : cachedOrderBook(cache, account);

const waitsForOrders = ({ cache, isAutoReconcile }: Pass): boolean =>
  isAutoReconcile && waitsForPendingOrders(cache);

/** The account as it is now. Nothing when it has left the family, or the page has another primary, meanwhile. */
const stillInFamily = ({ cache, primary }: Pass, accountId: number): BrokerAccount | undefined =>
  isTradingOnPaper(cache) || cache.getQueryData(primaryBrokerKey)?.id !== primary.id
    ? undefined
    : familyAccounts(cache, primary.id).find(({ id }) => id === accountId);

/** Why an account's corrections have to wait. */
const obstacle = (pass: Pass, account: BrokerAccount, book: BrokerRow[] | undefined) => {
  if (waitsForOrders(pass)) {
    if (!book) return 'noOrderBook';
    if (hasPendingOrders(book, account.brokerName)) return 'pendingOrders';
  }
  // The readings may not show such an order yet, and it would fill beside the correction.
  const hasOrdered = ({ id }: BrokerAccount) => hasOrderedSince(pass.cache, id, pass.since);
  return pass.isCorrecting && [pass.primary, account].some(hasOrdered) ? 'pendingOrders' : undefined;
};

/** The primary's orders that close one of its positions. */
const exitsOf = ({ cache, primary }: Pass, { tradingSymbol, netQuantity }: Holding) =>
  sideOrdersOf(cache, primary.id, tradingSymbol, netQuantity > 0 ? 'SELL' : 'BUY');

/** Those that open it. */
const entriesOf = ({ cache, primary }: Pass, { tradingSymbol, netQuantity }: Holding) =>
  sideOrdersOf(cache, primary.id, tradingSymbol, netQuantity > 0 ? 'BUY' : 'SELL');

/**
 * The corrections that would open again what an exit has closed at the account, while the primary's own exit has
 * failed, rests or has turned its position round, or an order from before an exit of everything has opened one since.
 * Only the trader knows which of the two he wants.
 */
const undoingExits = (pass: Pass, account: BrokerAccount, legs: OrderLeg[], expected: readonly Holding[]) => {
  const openings = openRows(expected)
    .filter(
      (row) =>
        exitsOf(pass, row).goal.isMissed ||
        entriesOf(pass, row).goal.isReversed ||
        entriesOf(pass, row).isLeftOver(Math.abs(row.netQuantity)),
    )
    .map(
      ({ tradingSymbol, netQuantity }) =>
        `${netQuantity > 0 ? 'BUY' : 'SELL'} ${shiftedSymbol(account, tradingSymbol)}`,
    );
  return legs.filter(({ action, tradingSymbol }) => openings.includes(`${action} ${tradingSymbol}`));
};

const onlyCloses = ({ action, netQuantity }: OrderLeg, held: number): boolean =>
  netQuantity <= (action === 'BUY' ? -held : held);

const place = async (pass: Pass, account: BrokerAccount, legs: OrderLeg[], holdings: readonly Holding[]) => {
  const { primary, placeOrderLegs, isAutoReconcile } = pass;
  const orders = legs.map((leg) => {
    const held = holdings.findLast((row) => row.tradingSymbol === leg.tradingSymbol)?.netQuantity ?? 0;
    return { ...leg, positionBroker: account, corrects: { held }, isExit: onlyCloses(leg, held) };
  });
  const result = await placeOrderLegs({
    orders,
    logContext: {
      message: `Reconciliation Order for ${account.brokerName} from ${primary.brokerName} and ${account.interactiveUserId} from ${primary.interactiveUserId}`,
      ordersToPlace: legs,
      secondaryBroker: account.id,
      primaryBroker: primary.id,
      executedAt: now(),
      isAutoReconcile,
    },
  });
  if (result !== 'successful') throw new Error(`The corrections were ${result}.`);
};

const reconcileAccount = async (pass: Pass, listed: BrokerAccount, expected: readonly Holding[]) => {
  const { cache, isAutoReconcile, isCorrecting } = pass;
  const report = reportsOn(cache, listed);
  if (isStopped(cache, listed.id)) return report.stopped();

  // In the other order, an order that fills between the two would show in neither.
  const book = waitsForOrders(pass) ? await orderBookOf(pass, listed) : undefined;
  const held = await positionsOf(pass, listed);
  const account = stillInFamily(pass, listed.id);
  if (!held || !account) return;
  if (isStopped(cache, account.id)) return report.stopped();
  if (held.length === 0 && isAutoReconcile) return report.emptyAccount();

  const { legs, unsized } = correctionsOf(cache, account, expected, held);
  if (unsized.length > 0) report.failed(`The lot size is unknown of ${unsized.join(', ')}.`);
  if (legs.length === 0) return isAutoReconcile || unsized.length > 0 ? undefined : report.inLine();

  const reason = obstacle(pass, account, book);
  if (reason) return report[reason]();
  if (!isCorrecting) return report.mismatch(legs.length);
  const withheld = isAutoReconcile ? undoingExits(pass, account, legs, expected) : [];
  if (withheld.length > 0) report.mismatch(withheld.length);
  const due = legs.filter((leg) => !withheld.includes(leg));
  if (due.length === 0) return;
  await place(pass, account, due, held);
  if (!isAutoReconcile)
    for (const row of openRows(expected))
      for (const { goal } of [exitsOf(pass, row), entriesOf(pass, row)]) goal.forget();
  report.placed(due.length, expected, held);
};

const hasNoRows = async (pass: Pass, accounts: BrokerAccount[]): Promise<boolean> => {
  const readings = await Promise.allSettled(accounts.map((account) => positionsOf(pass, account)));
  return readings.every((reading) => reading.status === 'fulfilled' && !reading.value?.length);
};

const runPass = async (pass: Pass, family: BrokerAccount[]): Promise<void> => {
  const { cache, primary, isAutoReconcile, isCorrecting } = pass;
  const expected = await positionsOf(pass, primary);
  if (!expected) return;
  if (expected.length === 0) {
    if (await hasNoRows(pass, family)) return;
    if (isAutoReconcile) return reportsOn(cache, primary).emptyPrimary();
  }
  if (isCorrecting) await settleUncopiedFills(cache);
  else if (cache.getQueryData(reconcileIsResetKey)) return;
  for (const { id } of family) {
    const account = stillInFamily(pass, id);
    if (account) await reconcileAccount(pass, account, expected).catch(reportsOn(cache, account).failed);
  }
};

/** One pass: brings the family accounts, one after another, to the primary's positions. */
export const reconcileSecondaryBrokers = async (
  cache: QueryClient,
  primary: BrokerAccount,
  placeOrderLegs: PlaceOrderLegs,
  isAutoReconcile: boolean,
): Promise<false | undefined> => {
  if (primary.id === PAPER_ACCOUNT_ID) return false;
  const family = familyAccounts(cache, primary.id);
  if (family.length === 0) {
    const notice = 'No active secondary brokers found for reconciliation.';
    if (!isAutoReconcile) enqueueSnackbar(notice, { variant: 'warning' });
    return;
  }
  const isCorrecting =
    !isAutoReconcile ||
    (setting(cache.getQueryData(userSettingsKey), 'autoReconcile') && needsReconcile(cache));
  if (isCorrecting && cache.getQueryData(reconcileIsResetKey)) return;

  const pass = { cache, primary, placeOrderLegs, isAutoReconcile, isCorrecting, since: performance.now() };
  await runPass(pass, family).catch(reportsOn(cache, primary).failed);
};
