import type { QueryClient } from '@tanstack/react-query';
import { accountSlTargetKey, type FailedBrokerEntry, failedBrokersKey, type OrderLeg } from '../../execution';
import { resumeOrders, stopOrders } from '../../execution/page';
import { createStandingNotice } from '../../marketdata/page';
import { accountLabel, type BrokerAccount, indexContractExpirationsKey, now, pause } from '../../model';
import type { Holding } from '../../orderupdates';
import { logWarn } from '../../shell/logging/page';
import type { SafeExitWishes } from '../records';
import { cachedPositions } from './cachedBooks';
import { lotSizes, openRows } from './corrections';
import {
  cancelOpenOrders,
  clearOpenOrders,
  clearOpenOrdersInHaste,
  type OpenOrders,
  readForExit,
  readOpenOrders,
} from './exitReading';
import { type ExitReading, type ExitRound, LAST_POLL, nextExitStep } from './exitSteps';
import { accountById, isTradingOnPaper, tellAbout } from './family';
import type { PlaceOrderLegs } from './reconcilePass';
import type { SaveAccount } from './saveAccount';

const POLL_MS = 6000;
/** When a notice tells of a late broker: it may take half a minute, and the dialog comes only after several rounds. */
const LATE_MS = 6000;
const INITIATING = 'Initiating safe exit process for broker';

/** What a safe exit uses of its page. */
export interface ExitPage {
  cache: QueryClient;
  placeOrderLegs: PlaceOrderLegs;
  saveAccount: SaveAccount;
}

interface Found extends Pick<ExitRound, 'hasCancelled'> {
  orders?: OpenOrders;
  reading?: ExitReading;
}

/**
 * Takes one account out of trading. The object lives for as long as the account's stop flag is raised, through every
 * failure and retry.
 */
export class SafeExit {
  /** The wishes outlive a reload of the page. */
  readonly wishes: SafeExitWishes = {};
  /** Names the rounds that are running. Rounds that find another name here have been called off. */
  #run: symbol | undefined;
  #hasExited = false;
  #hasToldOfSave = false;
  #left: { positions: number; pendingOrders: number };
  /** The fewest units that have been found open: a broker's positions may go back and forth. */
  #fewest = Number.POSITIVE_INFINITY;

  constructor(
    private account: BrokerAccount,
    private readonly page: () => ExitPage,
    private readonly onEnd: () => void,
  ) {
    this.#left = {
      positions: openRows(cachedPositions(page().cache, account) ?? []).length,
      pendingOrders: 0,
    };
  }

  /** Begins the rounds; while they run, only notes the wishes: a second exit would turn the account round. */
  start({ clearSlTarget, switchOffWhenFlat }: SafeExitWishes): void {
    this.wishes.clearSlTarget ||= clearSlTarget;
    this.wishes.switchOffWhenFlat ||= switchOffWhenFlat;
    if (this.#run) return;
    this.#leaveDialog();
    stopOrders(this.page().cache, this.account.id);
    this.#run = Symbol('rounds');
    this.#fewest = Number.POSITIVE_INFINITY;
    void this.#rounds(this.#run);
  }

  /** Takes the place of a safe exit that a reload has cut off. */
  takeOver(wishes: SafeExitWishes): void {
    // The account's own limit may have begun an exit before.
    if (this.#run) return;
    Object.assign(this.wishes, wishes);
    stopOrders(this.page().cache, this.account.id);
    this.#askUser({ broker: this.account });
  }

  /** Ends the exit at the trader's wish. Limits that have begun it are cleared: they would at once begin the next. */
  cancel(): void {
    const { account, wishes } = this;
    const { cache, saveAccount } = this.page();
    if (wishes.clearSlTarget) {
      const [user, off] = [accountLabel(account), { sl: null, target: null }];
      cache.setQueryData(accountSlTargetKey(account.id), off);
      saveAccount({ id: account.id, ...off }).then(
        () => tellAbout(account, 'warning', `${user} has no MTM limits any more.`),
        () =>
          tellAbout(account, 'error', `${user}: its MTM limits could not be cleared, and may exit it again.`),
      );
    }
    this.end();
  }

  end(): void {
    this.#run = undefined;
    this.#leaveDialog();
    resumeOrders(this.page().cache, this.account.id);
    this.onEnd();
  }

  async #rounds(run: symbol): Promise<void> {
    for (let poll = 0; this.#goesOn(run); poll++) {
      const before = this.#fewest;
      try {
        const hasCancelled = poll === 0 || (!this.#hasExited && poll < LAST_POLL);
        const found = await this.#tellIfLate(this.#read(poll, hasCancelled));
        // The polls are counted anew while the exit gets on: a broker that takes a few orders each time closes
        // everything in the end, and one that is behind will show it.
        if (this.#fewest < before || found.reading?.isBehind) poll = Math.min(poll, 1);
        if (this.#goesOn(run)) await this.#act(run, poll, { ...found, hasCancelled });
      } catch (failure) {
        console.error(`Failed to exit broker ${this.account.id}:`, failure);
        if (poll >= LAST_POLL && this.#run === run) this.#giveUp();
      }
      if (this.#run === run) await pause(POLL_MS);
    }
  }

  /** Reads the account anew from the page, and ends an exit that can no longer trade on it. */
  #goesOn(run: symbol): boolean {
    if (this.#run !== run) return false;
    const { cache } = this.page();
    const account = accountById(cache, this.account.id);
    if (account && !isTradingOnPaper(cache)) {
      this.account = account;
      return true;
    }
    const reason = isTradingOnPaper(cache) ? 'paper trading is on' : 'the account is not in the list';
    tellAbout(this.account, 'error', `${accountLabel(this.account)} cannot be exited: ${reason}.`);
    this.end();
    return false;
  }

  async #act(run: symbol, poll: number, { orders, reading, hasCancelled }: Found): Promise<void> {
    const lotSizeOf = lotSizes(this.page().cache.getQueryData(indexContractExpirationsKey));
    const step = nextExitStep({ poll, reading, hasCancelled, lotSizeOf });
    switch (step.do) {
      case 'finish':
        return this.#finish(run, poll);
      case 'giveUp':
        return this.#giveUp();
      case 'cancel':
        return cancelOpenOrders(this.account, orders!);
      case 'exit':
        return this.#exit(step.legs, reading!.open, poll);
    }
  }

  async #read(poll: number, cancelsFirst: boolean): Promise<{ orders?: OpenOrders; reading?: ExitReading }> {
    const clear = this.#hasExited ? clearOpenOrders : clearOpenOrdersInHaste;
    try {
      const orders = await (cancelsFirst ? clear : readOpenOrders)(this.account);
      this.#left.pendingOrders = orders.own?.length ?? this.#left.pendingOrders;
      const reading = await readForExit(this.page().cache, this.account, orders);
      this.#left.positions = reading.open.length;
      const units = reading.open.reduce((sum, { netQuantity }) => sum + Math.abs(netQuantity), 0);
      this.#fewest = Math.min(this.#fewest, units);
      return { orders, reading };
    } catch (failure) {
      const when = poll === 0 ? 'before initial exit' : 'during polling';
      console.error(`Failed to fetch position data ${when}`, failure);
      return {};
    }
  }

  async #exit(legs: OrderLeg[], open: readonly Holding[], poll: number): Promise<void> {
    const { id: brokerId, brokerName, interactiveUserId } = this.account;
    const about = { brokerId, brokerName, interactiveUserId, timestamp: new Date(now()).toISOString() };
    const whose = `${brokerName} (${interactiveUserId})`;
    const retry = `RETRY ACTION: ${INITIATING}`;
    const logContext =
      poll === 0
        ? { ...about, message: `${INITIATING} ${whose} Positions: ${JSON.stringify(open)}` }
        : { ...about, remainingPos: open, remainingPosCount: open.length, retryCount: poll, message: retry };
    if (poll > 0) logWarn(`${retry} ${whose}`, logContext);

    this.#hasExited = true;
    const orders = legs.map((leg) => ({ ...leg, positionBroker: this.account, isExitSecondary: true }));
    await this.#tellIfLate(this.page().placeOrderLegs({ orders, logContext }));
  }

  async #tellIfLate<Answer>(answer: Promise<Answer>): Promise<Answer> {
    const notice = createStandingNotice();
    const tell = () =>
      notice.show(
        'the broker has not answered its exit yet. Check the order book',
        accountLabel(this.account),
      );
    const late = setTimeout(tell, LATE_MS);
    return answer.finally(() => {
      clearTimeout(late);
      notice.takeDown();
    });
  }

  async #finish(run: symbol, poll: number): Promise<void> {
    const { id } = this.account;
    const user = accountLabel(this.account);
    const { clearSlTarget, switchOffWhenFlat } = this.wishes;
    if (poll === 0 && !switchOffWhenFlat) {
      tellAbout(this.account, 'info', `${user} has no open positions`);
      return this.end();
    }
    try {
      await this.page().saveAccount({
        id,
        copyTradeStatus: 0,
        ...(clearSlTarget && { sl: null, target: null }),
      });
    } catch (failure) {
      console.error(`Failed to switch off broker ${id}:`, failure);
      const notice = `${user} is cleared, but could not be switched off. Trying again.`;
      if (!this.#hasToldOfSave) tellAbout(this.account, 'error', notice);
      this.#hasToldOfSave = true;
      return;
    }
    tellAbout(this.account, 'success', `${user} cleared successfully. It does not copy any more.`);
    if (this.#run === run) this.end();
  }

  #giveUp(): void {
    this.#run = undefined;
    this.#askUser({ broker: this.account, details: { ...this.#left } });
  }

  /**
   * Asks the trader what to do; the stop flag stays raised until he has decided. The orders that were sent may have
   * left the account flat but still switched on, so a retry then switches it off as well.
   */
  #askUser(entry: FailedBrokerEntry): void {
    this.wishes.switchOffWhenFlat = true;
    this.page().cache.setQueryData(failedBrokersKey, (failed = []) => [...failed, entry]);
  }

  #leaveDialog(): void {
    this.page().cache.setQueryData(failedBrokersKey, (failed = []) =>
      failed.filter(({ broker }) => broker.id !== this.account.id),
    );
  }
}
