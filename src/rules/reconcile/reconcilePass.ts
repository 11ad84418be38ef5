import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import {
  type FlowResult,
  multiplierOf,
  type OrderLeg,
  reconcileIsResetKey,
  symbolAtPrimary,
} from '../../execution';
import { isStopped } from '../../execution/page';
import { hasOrderedSince, sideOrdersOf } from '../../execution/underway';
import type { LogContext } from '../../gateway';
import {
  type BrokerAccount,
  indexContractExpirationsKey,
  now,
  PAPER_ACCOUNT_ID,
  primaryBrokerKey,
  readSymbol,
  setting,
  type TradingSymbol,
  userSettingsKey,
} from '../../model';
import type { BrokerRow, Holding } from '../../orderupdates';
import {
  hasPendingOrders,
  hiddenUnits,
  learnHiddenUnits,
  type PositionsReading,
  readOrderBook,
  readPositions,
  settleUncopiedFills,
} from '../../orderupdates/page';
import {
  cachedOrderBook,
  cachedPositions,
  correctionsOf,
  needsReconcile,
  waitsForPendingOrders,
} from './cachedBooks';
import { lotSizes, uncopiedRows } from './corrections';
import { familyAccounts, isTradingOnPaper } from './family';
import { isWarnedOf, showFindings } from './findings';
import { reportsOn } from './reconcileReports';
import {
  noteOrdered,
  type RefusedCorrection,
  reasonOfRefusal,
  refusedCorrections,
} from './refusedCorrections';
import {
  isBeingClosed,
  owedByPrimary,
  type RestingOrders,
  readRestingOrders,
  restingBeside,
} from './restingOrders';

export type PlaceOrderLegs = (input: { orders: OrderLeg[]; logContext: LogContext }) => Promise<FlowResult>;

interface Pass {
  cache: QueryClient;
  primary: BrokerAccount;
  placeOrderLegs: PlaceOrderLegs;
  isAutoReconcile: boolean;
  /** Whether the pass asks the brokers and places orders. Any other pass only reports what the page knows. */
  isCorrecting: boolean;
  /** When the reading of the primary began, by `performance.now()`. */
  since: number;
  /** The orders that rested at each account when the pass began. */
  resting: Map<number, RestingOrders>;
}

type Reports = ReturnType<typeof reportsOn>;

/** What a pass needs of an account's positions, read from the broker or known to the page. */
type Known = Pick<PositionsReading, 'held' | 'lacks'>;

/** The positions of an account; nothing where the page does not know them. Fails if the broker does not tell them. */
const positionsOf = async (
  { cache, isCorrecting }: Pass,
  account: BrokerAccount,
): Promise<Known | undefined> => {
  if (isCorrecting) return readPositions(cache, account);
  const held = cachedPositions(cache, account);
  return held && { held, lacks: () => false };
};

/** The order book of an account. It is not read twice in a pass, since some brokers send it only once a second. */
const orderBookOf = async ({ cache, isCorrecting, resting }: Pass, account: BrokerAccount) =>
  isCorrecting && !resting.get(account.id)?.isRead
    ? readOrderBook(account).catch(() => undefined)
    : cachedOrderBook(cache, account);

const waitsForOrders = ({ cache, isAutoReconcile }: Pass): boolean =>
  isAutoReconcile && waitsForPendingOrders(cache);

/** The account as it is now. Nothing if it has left the family meanwhile, or if the page has another primary. */
const stillInFamily = ({ cache, primary }: Pass, accountId: number): BrokerAccount | undefined =>
  isTradingOnPaper(cache) || cache.getQueryData(primaryBrokerKey)?.id !== primary.id
    ? undefined
    : familyAccounts(cache, primary.id).find(({ id }) => id === accountId);

/** Why an account's corrections have to wait. */
const obstacle = (pass: Pass, account: BrokerAccount, book: BrokerRow[] | undefined) => {
  // The readings may not show an order yet that has left since they began, and it would fill beside the correction.
  const hasOrdered = ({ id }: BrokerAccount) => hasOrderedSince(pass.cache, id, pass.since);
  if (pass.isCorrecting && [pass.primary, account].some(hasOrdered))
    return pass.isAutoReconcile ? 'putOff' : 'pendingOrders';
  if (!waitsForOrders(pass)) return undefined;
  if (!book) return 'noOrderBook';
  return hasPendingOrders(pass.cache, book, account.brokerName) ? 'pendingOrders' : undefined;
};

/** The primary's buys of an option, and its sells. */
const ordersOfPrimary = ({ cache, primary }: Pass, tradingSymbol: TradingSymbol) => {
  const ordersOn = (side: OrderLeg['action']) => sideOrdersOf(cache, primary.id, tradingSymbol, side);
  return [ordersOn('BUY'), ordersOn('SELL')] as const;
};

/** How many units of an account's exits have failed. Units on their way or at rest may fill, or have filled unseen. */
const unitsFailed = (
  cache: QueryClient,
  accountId: number,
  tradingSymbol: TradingSymbol,
  side: OrderLeg['action'],
): number => {
  const exits = sideOrdersOf(cache, accountId, tradingSymbol, side);
  return Math.max(0, exits.goal.missing - exits.inFlight() - exits.restingExits);
};

/**
 * Whether a correction would open again what an exit has closed at the account. This is so where the primary's own exit
 * has failed, rests or has turned its position round, and where an order from before an exit of everything has opened a
 * position at the primary since. Only the trader knows which of the two accounts stands as he wants.
 */
const undoesExit = (
  pass: Pass,
  account: BrokerAccount,
  { action, tradingSymbol }: OrderLeg,
  expected: readonly Holding[],
): boolean => {
  const ofPrimary = symbolAtPrimary(account, tradingSymbol);
  const net = netOf(expected, ofPrimary);
  if (net === 0 || action !== (net > 0 ? 'BUY' : 'SELL')) return false;
  const [buys, sells] = ordersOfPrimary(pass, ofPrimary);
  const [exits, entries] = net > 0 ? [sells, buys] : [buys, sells];
  // Units whose exit has failed at the account as well have not been closed there.
  const missed = exits.goal.missing * multiplierOf(account, readSymbol(tradingSymbol).underlying);
  const hasMissed = missed > unitsFailed(pass.cache, account.id, tradingSymbol, net > 0 ? 'SELL' : 'BUY');
  return hasMissed || entries.goal.isReversed || entries.isLeftOver(Math.abs(net));
};

const netOf = (holdings: readonly Holding[], tradingSymbol: TradingSymbol): number =>
  holdings.findLast((row) => row.tradingSymbol === tradingSymbol)?.netQuantity ?? 0;

const onlyCloses = ({ action, netQuantity }: OrderLeg, held: number): boolean =>
  netQuantity <= (action === 'BUY' ? -held : held);

const place = async (pass: Pass, account: BrokerAccount, legs: OrderLeg[], holdings: readonly Holding[]) => {
  const { cache, primary, placeOrderLegs, isAutoReconcile } = pass;
  const hidden = hiddenUnits(cache, account);
  const orders = legs.map((leg) => {
    const held = netOf(holdings, leg.tradingSymbol);
    // An exit is cut to what the page shows, so a correction of hidden units is not marked as one.
    const isExit = onlyCloses(leg, held) && !hidden.has(leg.tradingSymbol);
    return { ...leg, positionBroker: account, corrects: { held }, isExit };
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

/**
 * The corrections without what other orders already do: orders that wait at a broker, or whose fills the positions do
 * not show yet. An exit that leaves nothing keeps its size, since the placement core itself takes back what rests
 * beside it.
 */
const withoutDoubles = (
  pass: Pass,
  account: BrokerAccount,
  legs: readonly OrderLeg[],
  [expected, holdings]: [Known, Known],
): OrderLeg[] => {
  const { cache, primary, resting } = pass;
  const lotSizeOf = lotSizes(cache.getQueryData(indexContractExpirationsKey));
  const restingAt = ({ id }: BrokerAccount) => resting.get(id)?.own ?? [];
  return legs.flatMap((leg) => {
    const { tradingSymbol } = leg;
    const isLate = holdings.lacks(tradingSymbol) || expected.lacks(symbolAtPrimary(account, tradingSymbol));
    // An exit without an answer may never have reached the broker, and no order book shows it.
    const isUnclear = sideOrdersOf(cache, account.id, tradingSymbol, leg.action).restingIds.includes('');
    const accounts = { account, primaryId: primary.id };
    if (isLate || isUnclear || isBeingClosed(cache, leg, accounts, resting)) return [];
    const held = netOf(holdings.held, tradingSymbol);
    if (onlyCloses(leg, held) && leg.netQuantity === Math.abs(held)) return leg;
    const owed = owedByPrimary(cache, leg, accounts);
    const due = leg.netQuantity - owed - restingBeside(leg, account, restingAt(account), restingAt(primary));
    const netQuantity = due - (due % lotSizeOf(tradingSymbol));
    return netQuantity > 0 ? { ...leg, netQuantity } : [];
  });
};

/** How the positions of an account differ from those of its primary. */
interface Difference {
  account: BrokerAccount;
  expected: Known;
  holdings: Known;
  /** The orders that would bring the account in line. */
  legs: OrderLeg[];
  /** Those of `legs` of which the trader is told. */
  told: OrderLeg[];
  /** Those of `legs` that the account's broker has refused lately. */
  refused: RefusedCorrection[];
  isOwed: (leg: OrderLeg) => boolean;
  isUndoing: (leg: OrderLeg) => boolean;
}

const reconcileAccount = async (pass: Pass, listed: BrokerAccount, expected: Known, report: Reports) => {
  const { cache, isAutoReconcile, isCorrecting } = pass;
  if (isStopped(cache, listed.id)) return report.stopped();

  // The order book is read first: in the other order, an order that fills between the two would show in neither.
  const book = waitsForOrders(pass) ? await orderBookOf(pass, listed) : undefined;
  const holdings = await positionsOf(pass, listed);
  const account = stillInFamily(pass, listed.id);
  if (!holdings || !account) return;
  const { held } = holdings;
  if (isStopped(cache, account.id)) return report.stopped();
  if (held.length === 0 && isAutoReconcile) return report.emptyAccount();

  const { legs, amiss, unsized } = correctionsOf(cache, account, expected.held, held);
  const refused = isAutoReconcile ? refusedCorrections(cache, account.id, legs) : [];
  if (unsized.length > 0) report.failed(`The lot size is unknown of ${unsized.join(', ')}.`);
  if (legs.length === 0)
    return isAutoReconcile || unsized.length > 0 ? undefined : report.inLine(uncopiedRows(held, account));

  // An exit that the primary owes has a notice of its own, and the trader need not press anything.
  const lotSizeOf = lotSizes(cache.getQueryData(indexContractExpirationsKey));
  const isOwed = (leg: OrderLeg) => {
    const owed = owedByPrimary(cache, leg, { account, primaryId: pass.primary.id });
    return owed > 0 && leg.netQuantity - owed < lotSizeOf(leg.tradingSymbol);
  };
  const told = (isAutoReconcile ? amiss : legs).filter((leg) => !isOwed(leg));
  const reason = obstacle(pass, account, book);
  if (reason) return report[reason](told);
  const isUndoing = (leg: OrderLeg) => undoesExit(pass, account, leg, expected.held);
  if (!isCorrecting) return report.mismatch(told, isUndoing);
  return orderCorrections(
    pass,
    { account, expected, holdings, legs, told, refused, isOwed, isUndoing },
    report,
  );
};

/** Orders what may be ordered now, and tells of the rest. */
const orderCorrections = async (pass: Pass, difference: Difference, report: Reports): Promise<void> => {
  const { cache, isAutoReconcile } = pass;
  const { account, expected, holdings, legs, told, refused, isOwed, isUndoing } = difference;
  const { held } = holdings;
  const wanted = legs.filter((leg) => !isAutoReconcile || !isUndoing(leg));
  const possible = withoutDoubles(pass, account, wanted, [expected, holdings]);
  // An exit that rests is reported as a pending order instead.
  const accounts = { account, primaryId: pass.primary.id };
  const owed = legs.filter((leg) => isOwed(leg) && !isBeingClosed(cache, leg, accounts, pass.resting));
  if (owed.length > 0 && !isAutoReconcile) report.owed(owed);
  if (possible.length === 0 && wanted.length === legs.length && owed.length < legs.length)
    return report.pendingOrders(told);
  const refusalOf = ({ tradingSymbol }: OrderLeg) =>
    refused.find(({ leg }) => leg.tradingSymbol === tradingSymbol);
  const mustWait = (leg: OrderLeg) => performance.now() < (refusalOf(leg)?.until ?? 0);
  // What would open something against the last exit waits for another press, once the trader has been warned.
  const isWanted = (leg: OrderLeg) =>
    onlyCloses(leg, netOf(held, leg.tradingSymbol)) ||
    (!mustWait(leg) && (!isUndoing(leg) || isWarnedOf(cache, account.id, leg.tradingSymbol)));
  const due = possible.filter(isWanted);
  const isDue = ({ tradingSymbol }: OrderLeg) => due.some((leg) => leg.tradingSymbol === tradingSymbol);
  report.mismatch(
    told.filter((leg) => !isDue(leg) || refusalOf(leg)),
    isUndoing,
    reasonOfRefusal(cache, account.id, refused),
  );
  if (due.length === 0) return;
  noteOrdered(cache, account.id, legs.filter(isDue));
  await place(pass, account, due, held);
  if (!isAutoReconcile)
    for (const { tradingSymbol } of due)
      for (const { goal } of ordersOfPrimary(pass, symbolAtPrimary(account, tradingSymbol))) goal.forget();
  report.placed(due.length, expected.held, held);
};

const hasNoRows = async (pass: Pass, accounts: BrokerAccount[]): Promise<boolean> => {
  const readings = await Promise.allSettled(accounts.map((account) => positionsOf(pass, account)));
  return readings.every((reading) => reading.status === 'fulfilled' && !reading.value?.held.length);
};

/** Takes a step that may fail, and reports on the account that it concerns. */
const reporting = async (
  { cache, isAutoReconcile }: Pass,
  account: BrokerAccount,
  step: (report: Reports) => Promise<void>,
): Promise<void> => {
  const report = reportsOn(cache, account, isAutoReconcile);
  await step(report).catch(report.failed);
  report.end();
};

const runPass = async (pass: Pass, family: BrokerAccount[], report: Reports): Promise<void> => {
  const { cache, primary, isAutoReconcile, isCorrecting, resting } = pass;
  const readResting = async ({ id }: BrokerAccount) => resting.set(id, await readRestingOrders(cache, id));
  // The resting orders are read first, so that the positions contain what fills between the two readings.
  if (isCorrecting) await Promise.all([primary, ...family].map(readResting));
  const expected = await positionsOf(pass, primary);
  if (!expected) return;
  if (expected.held.length === 0) {
    if (await hasNoRows(pass, family)) return;
    if (isAutoReconcile) return report.emptyPrimary();
  }
  if (isCorrecting) await settleUncopiedFills(cache);
  else if (cache.getQueryData(reconcileIsResetKey)) return;
  for (const { id } of family) {
    const account = stillInFamily(pass, id);
    if (account)
      await reporting(pass, account, (report) => reconcileAccount(pass, account, expected, report));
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
  // If a broker does not answer, the pass goes by what the page shows.
  await Promise.allSettled([primary, ...family].map((account) => learnHiddenUnits(cache, account)));
  const isCorrecting =
    !isAutoReconcile ||
    (setting(cache.getQueryData(userSettingsKey), 'autoReconcile') && needsReconcile(cache));
  if (isCorrecting && cache.getQueryData(reconcileIsResetKey)) return;

  const [since, resting] = [performance.now(), new Map()];
  const pass = { cache, primary, placeOrderLegs, isAutoReconcile, isCorrecting, since, resting };
  await reporting(pass, primary, (report) => runPass(pass, family, report));
  showFindings(cache);
};
