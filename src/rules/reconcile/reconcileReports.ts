import type { QueryClient } from '@tanstack/react-query';
import dayjs from 'dayjs';
import { type OrderLeg, reconcileIsResetKey } from '../../execution';
import { isStopped } from '../../execution/page';
import {
  accountLabel,
  type BrokerAccount,
  contractOf,
  now,
  perPage,
  setting,
  userSettingsKey,
} from '../../model';
import type { Holding } from '../../orderupdates';
import { fileLogger, ipcBridge } from '../../shell/bridge/page';
import { amissNow, cachedPositions, needsReconcile, outOfLineNow } from './cachedBooks';
import { openRows } from './corrections';
import { tellAbout } from './family';
import { type Finding, keepFindings, lastFindings } from './findings';
import { hasOpenOrders, waitingCopies } from './restingOrders';

const SKIPPED = 'Reconciliation Skipped';
const BY_HAND = 'for reconciliation, Please do manual reconciliation';
const BY_BUTTON = 'Press "Reconcile"';
const DASHES = '-'.repeat(20);

const marker = (words: string): string => `[${DASHES.slice(1)}${words}${DASHES}]`;

const MOST_NAMED = 4;

/** "NIFTY 11AUG2026 CE 24500, PE 24500, SENSEX 13AUG2026 CE 80000 and 3 more" */
const optionsOf = (legs: readonly Pick<OrderLeg, 'tradingSymbol'>[]): string => {
  const sorted = legs.toSorted((one, other) => one.tradingSymbol.localeCompare(other.tradingSymbol));
  const names = sorted.slice(0, MOST_NAMED).map((leg, place) => {
    const contract = contractOf(leg.tradingSymbol);
    const isNamed = place > 0 && contractOf(sorted[place - 1]!.tradingSymbol) === contract;
    return isNamed ? leg.tradingSymbol.slice(contract.length + 1) : leg.tradingSymbol;
  });
  const others = legs.length - names.length;
  return names.join(', ') + (others > 0 ? ` and ${others} more` : '');
};

/** What to press. That acts on all options, so the advice names those that it would open against the last exit. */
const adviceOn = (legs: readonly OrderLeg[], undoing: readonly OrderLeg[], hasPressed: boolean): string => {
  if (undoing.length === 0) return BY_BUTTON;
  if (undoing.length < legs.length)
    return `"Reconcile" corrects the others, but would also open ${optionsOf(undoing)} there, against the last exit`;
  const them = legs.length > 1 ? 'them' : 'it';
  return hasPressed
    ? `${BY_BUTTON} again to open ${them} there, against the last exit`
    : `"Reconcile" would open ${them} there, against the last exit`;
};

interface SystemNotice {
  title: string;
  message: string;
  logLine?: string;
}

interface Telling extends Partial<Pick<Finding, 'variant' | 'isThere' | 'advice' | 'undoes'>> {
  system?: SystemNotice;
}

/** The accounts whose last pass was put off because of an order on its way. */
const accountsPutOff = perPage(() => new Set<number>());

/**
 * Tells what a pass finds. The findings of a pass by hand are shown at once. Those of an automatic pass are kept until
 * its step ends, and so are warnings of what the next press would do against the last exit.
 */
const tellerOf = (cache: QueryClient, account: BrokerAccount, isAutoReconcile: boolean) => {
  const found: (Finding & Telling)[] = [];
  const isOff = () => amissNow(cache, account.id).length > 0;

  const notifySystem = ({ title, message, logLine }: SystemNotice): void => {
    if (!setting(cache.getQueryData(userSettingsKey), 'systemNotifications')) return;
    if (logLine) fileLogger()?.socketMessage(logLine, 'info');
    ipcBridge()?.send('send-notification', { title, message });
  };
  const tell = (notice: string, telling: Telling = {}): void => {
    const { variant = 'warning', isThere = isOff, advice, undoes = [], system } = telling;
    if (isAutoReconcile || (undoes.length > 0 && isThere())) {
      const cure = JSON.stringify([amissNow(cache, account.id), undoes]);
      const about = { brokerId: accountLabel(account), cure };
      found.push({ notice, advice, undoes, variant, isThere, system, ...about });
    } else {
      tellAbout(account, variant, advice ? `${notice} ${advice}.` : notice);
      if (system) notifySystem(system);
    }
  };
  return {
    /** Whether the account is out of line now, by more than rounding. */
    isOff,
    notifySystem,
    tell,
    /** Lets what the last pass has found stand until the next one. */
    keepLast: () => void found.push(...lastFindings(cache, account.id)),
    end: () => {
      if (!isAutoReconcile && found.length === 0) return;
      const news: Telling[] = keepFindings(cache, account.id, found);
      for (const { system } of news) if (system) notifySystem(system);
    },
  };
};

/**
 * The notices on one account in a pass, shown in the page and, if the user wishes, by the system. An automatic pass
 * only tells what is out of line, and that once.
 */
export const reportsOn = (cache: QueryClient, account: BrokerAccount, isAutoReconcile: boolean) => {
  const user = accountLabel(account);
  const { isOff, notifySystem, tell, keepLast, end } = tellerOf(cache, account, isAutoReconcile);
  const wasPutOff = accountsPutOff(cache).delete(account.id);
  const withoutPositions = (role: string, rowsName: string): void => {
    const finding = `No open positions found in ${role} broker ${user}`;
    const message = `${finding} ${BY_HAND}`;
    tell(message, {
      system: { title: SKIPPED, message, logLine: `${marker(finding)} : ${rowsName} []` },
      isThere: () => isOff() && openRows(cachedPositions(cache, account) ?? []).length === 0,
    });
  };
  /** Names the orders that would do the same as the corrections that are left out. */
  const tellLeftOut = (
    leftOut: readonly OrderLeg[],
    notice: string,
    { isThere = isOff, ...telling }: Omit<Telling, 'variant'>,
  ): void => {
    const copies = () => waitingCopies(cache, account.id, leftOut);
    const named = copies();
    const [wait, them] = named.length > 1 ? ['wait', 'them'] : ['waits', 'it'];
    const orders = ` ${named.join(', ')} still ${wait} at the broker: cancel ${them}, or let ${them} fill.`;
    if (named.length === 0) tell(notice, { ...telling, isThere });
    else tell(notice + orders, { ...telling, isThere: () => isThere() && copies().length > 0 });
  };
  const pendingOrders = (leftOut: readonly OrderLeg[]): void => {
    const notice = `Pending orders found for ${user}. Skipping reconciliation.`;
    // The pass may have waited for an order that the page does not count as open: only the next pass can tell then.
    const isKnown = hasOpenOrders(cache, account.id);
    tellLeftOut(leftOut, notice, {
      system: { title: SKIPPED, message: notice },
      isThere: () => isOff() && (!isKnown || hasOpenOrders(cache, account.id)),
    });
  };
  return {
    emptyPrimary: () => withoutPositions('primary', 'PrimaryOPEN'),
    emptyAccount: () => withoutPositions('Secondary', 'SecondaryOPEN'),
    stopped: () =>
      tell(`Reconciliation stopped for ${user} as per user exit request.`, {
        isThere: () => isOff() && isStopped(cache, account.id),
      }),
    noOrderBook: () => {
      const message = `No order book data found for ${user} ${BY_HAND}`;
      const notice = `No order book data found for ${user}. Skipping reconciliation.`;
      tell(notice, { system: { title: SKIPPED, message } });
    },
    pendingOrders,
    /** Once the primary has closed this, the account is in line. */
    owed: (leftOut: readonly OrderLeg[]) =>
      tell(`Not reconciled for ${user}: the primary account still has to close ${optionsOf(leftOut)}.`),
    /** An order is on its way, perhaps only for a moment. The trader is told if it puts off the next pass as well. */
    putOff: (leftOut: readonly OrderLeg[]) => {
      accountsPutOff(cache).add(account.id);
      if (wasPutOff) pendingOrders(leftOut);
      else keepLast();
    },
    mismatch: (leftOut: readonly OrderLeg[], undoesExit: (leg: OrderLeg) => boolean, refusal?: string) => {
      if (leftOut.length === 0) return;
      const title = `Positions mismatch found for ${user}`;
      const message = `${leftOut.length} needs to be concile for ${user}.`;
      const finding = `${leftOut.length} Positions mismatch found for ${user}.`;
      const isWaiting = (leg: OrderLeg) => waitingCopies(cache, account.id, [leg]).length > 0;
      const others = leftOut.filter((leg) => !isWaiting(leg));
      const system = { title, message };
      if (others.length === 0) return tellLeftOut(leftOut, finding, { system });
      // If a rule has moved the positions on meanwhile, other options are out of line, and the next pass names them.
      const isThere = () =>
        outOfLineNow(cache, account.id, isAutoReconcile ? 'amiss' : 'legs').some(
          (leg) =>
            typeof leg === 'string' ||
            others.some(({ tradingSymbol }) => tradingSymbol === leg.tradingSymbol),
        );
      const undoing = others.filter(undoesExit);
      const advice = adviceOn(others, undoing, !isAutoReconcile);
      const undoes = undoing.map(({ tradingSymbol }) => tradingSymbol);
      const why = refusal ? ` The broker has refused the orders: ${refusal}.` : '';
      tellLeftOut(leftOut, `${finding} ${optionsOf(others)}.${why}`, { system, advice, undoes, isThere });
    },
    placed: (count: number, primary: readonly Holding[], held: readonly Holding[]) => {
      const message = `Placed ${count} reconciliation orders for ${user}.`;
      const time = dayjs(now()).format('YYYY-MM-DD HH:mm:ss.SSS');
      const [ofPrimary, ofAccount] = [primary, held].map((rows) => JSON.stringify(openRows(rows)));
      const logLine = `${time} ${marker('Reconcile')} : PrimaryOPEN ${ofPrimary}, ${DASHES}SecondaryOPEN${DASHES} : ${ofAccount}`;
      notifySystem({ title: 'Reconciliation Executed', message, logLine });
      tellAbout(account, 'success', message);
    },
    inLine: (uncopied: readonly Holding[]) =>
      uncopied.length > 0
        ? tell(`Not reconciled for ${user}: with a multiplier of 0 it keeps ${optionsOf(uncopied)}.`)
        : tellAbout(account, 'success', `All positions are reconciled for ${user}.`),
    failed: (failure: unknown) => {
      cache.setQueryData(reconcileIsResetKey, false);
      console.error(`Failed to reconcile for broker ${account.brokerName || account.id}:`, failure);
      const notice = `An error occurred while reconciling for ${user}.`;
      // While any account has to be corrected, each pass asks this one again, in line or not, and the notice stands.
      tell(notice, { variant: 'error', isThere: () => isOff() || needsReconcile(cache) });
    },
    end,
  };
};
