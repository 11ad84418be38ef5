import type { QueryClient } from '@tanstack/react-query';
import { LATE_POSITIONS_MS, type OrderLeg } from '../../../execution';
import {
  isAllLeaving,
  orderBookOf,
  quantityOrderedSince,
  readAccountBooks,
  readOpenOrders,
} from '../../../execution/underway';
import {
  type BrokerAccount,
  hasExpired,
  type InstrumentId,
  type PositionsStoryRow,
  pause,
  primaryBrokerKey,
  setting,
  userSettingsKey,
} from '../../../model';
import type { TickPage } from '../../ticks/tickPage';
import { tellExpired } from '../contractOfRule';
import { isOverStrikeLimit } from '../heldBackBy';
import { storyOf } from '../heldPositions';
import { hasOrdersOut, isRolledAway, ordersEnded } from '../ruleOrders';
import {
  areLegsOpen,
  type BandRule,
  bandKeyOf,
  bandKinds,
  isLegOf,
  openLegsOf,
  rolledRule,
  rollNameOf,
} from './bandRules';
import { type ListedRule, tellEnded } from './endedBandRules';
import { changeBandRules, readBandRules } from './ruleLists';

/** A rejected order is placed again after a second. */
const RETRY_PATIENCE_MS = 3000;

/** A rule that has rolled, with what it has ordered. */
interface BandRoll extends ListedRule {
  orders: readonly OrderLeg[];
  /** On the page's clock. */
  placedAt: number;
}

const retriesEnded = async (page: TickPage, name: string): Promise<void> => {
  do {
    await ordersEnded(page, name);
    await pause(RETRY_PATIENCE_MS);
  } while (hasOrdersOut(page, name));
};

/** Whether a new leg has been refused completely. A leg that is late or unclear may still come. */
const isAnyLegRefused = ({ cache, primary, settings }: TickPage, { orders, placedAt }: BandRoll): boolean =>
  !setting(settings, 'disable_primary') &&
  orders.some(
    ({ isExit, tradingSymbol, action }) =>
      !isExit && quantityOrderedSince(cache, primary.id, tradingSymbol, action, placedAt) === 0,
  );

const isStillWaiting = (cache: QueryClient, { kind, rule, indexId }: ListedRule): boolean =>
  readBandRules(cache, kind, indexId).some(isWaiting(rule));

const isWaiting = (rule: BandRule) => (each: BandRule) =>
  each.isApplied === true && bandKeyOf(each) === bandKeyOf(rule);

const endRule = (
  cache: QueryClient,
  primary: BrokerAccount,
  waiting: ListedRule,
  legs: readonly Pick<PositionsStoryRow, 'tradingSymbol'>[],
  what: string,
): void => {
  const { kind, rule, indexId } = waiting;
  changeBandRules(cache, kind, indexId, (rules) => rules.filter((each) => !isWaiting(rule)(each)));
  tellEnded(cache, primary, waiting, { why: `its roll ${what}`, legs });
};

/** Tells of a rule that has ended because a leg was closed. The other leg may still be open. */
export const tellLegClosed = (
  page: Pick<TickPage, 'cache' | 'primary'>,
  ended: ListedRule,
  rows: readonly PositionsStoryRow[],
): void => {
  const { cache, primary } = page;
  const open = openLegsOf(ended.rule, rows).filter((row) => !isAllLeaving(cache, primary.id, row));
  const isMoved = rows.some(
    ({ netQuantity, tradingSymbol }) =>
      netQuantity === 0 && isLegOf(ended.rule, tradingSymbol) && isRolledAway(page, tradingSymbol),
  );
  if (!isMoved && open.length === 0) return;
  // What he has left himself needs no lasting notice.
  const legs = isMoved ? open : [];
  tellEnded(cache, primary, ended, { why: 'a leg was closed or moved', legs, otherwise: 'info' });
};

/**
 * Ends a rule whose new legs were refused. Otherwise it would wait unseen, and take over another straddle that is sold
 * at their strike later.
 */
export const endIfRefused = async (roll: BandRoll, page: TickPage): Promise<void> => {
  await retriesEnded(page, rollNameOf(roll.kind, roll.rule));
  if (!isStillWaiting(page.cache, roll) || !isAnyLegRefused(page, roll)) return;
  endRule(page.cache, page.primary, roll, roll.orders, 'was refused');
};

/** Ends a rule whose legs belong to another contract than the selected one, since none of them is rolled. */
export const endNotSelected = (
  waiting: ListedRule,
  legs: readonly PositionsStoryRow[],
  { cache, primary }: TickPage,
): void => endRule(cache, primary, waiting, legs, 'was due while another contract was selected');

/**
 * Arms a rule again whose roll was not sent: the ATM strike had moved on since the rule asked the strike limit. The
 * rule then waits until its new strike is allowed.
 */
export const armIfOverLimit = ({ kind, rule, indexId, orders }: BandRoll, page: TickPage): void => {
  if (!isOverStrikeLimit(page, rollNameOf(kind, rule), orders)) return;
  changeBandRules(page.cache, kind, indexId, (rules) =>
    rules.map((each) => (isWaiting(rule)(each) ? { ...each, isApplied: false } : each)),
  );
};

/** Ends a rule whose contract has expired. What is sold at its strikes by now belongs to the next contract. */
export const endWithContract = (ended: ListedRule, { cache, primary }: TickPage): void => {
  const rows = storyOf(cache, primary.id);
  if (!rows) return;
  const { kind, rule, indexId } = ended;
  changeBandRules(cache, kind, indexId, (rules) => rules.filter((each) => !hasExpired(each.contract)));
  const legs = openLegsOf(rule, rows).filter(({ tradingSymbol }) => !hasExpired(tradingSymbol));
  if (legs.length > 0) tellEnded(cache, primary, ended, { why: 'its contract is over', legs });
  else tellExpired(rollNameOf(kind, rule), rule.contract ?? '');
};

const READ_AGAIN_MS = 30_000;

/** What has become of the new legs of a roll, as far as the broker tells. */
const legsAtBroker = async (
  cache: QueryClient,
  primary: BrokerAccount,
  rule: BandRule,
  next: BandRule,
): Promise<'missing' | 'open' | 'unknown'> => {
  if (!primary.isPaperTrade) {
    const orders = await readOpenOrders(cache, primary.id);
    if (!orders || orders.some(({ tradingSymbol }) => isLegOf(next, tradingSymbol))) return 'unknown';
    const ofRoll = (orderBookOf(cache, primary.id)?.ofToday() ?? []).filter(({ tradingSymbol }) =>
      [rule, next].some((each) => isLegOf(each, tradingSymbol)),
    );
    // The positions may be late.
    for (const option of [undefined, ...new Set(ofRoll.map(({ tradingSymbol }) => tradingSymbol))])
      if (!(await readAccountBooks(cache, primary.id, option))) return 'unknown';
  }
  return areLegsOpen(next, storyOf(cache, primary.id) ?? []) ? 'open' : 'missing';
};

/** Ends a rule whose roll was cut off by a reload of the page, if the new legs have not come. */
const endIfCutOff = async (waiting: ListedRule, cache: QueryClient): Promise<void> => {
  const { kind, rule } = waiting;
  const next = rolledRule(rule, rule.appliedAction ?? 'UP');
  for (let wait = LATE_POSITIONS_MS.usual; ; wait = READ_AGAIN_MS) {
    await pause(wait);
    const primary = cache.getQueryData(primaryBrokerKey);
    const isFamilyOnly = setting(cache.getQueryData(userSettingsKey), 'disable_primary');
    if (!primary || isFamilyOnly || !isStillWaiting(cache, waiting)) return;
    if (hasOrdersOut({ cache, primary }, rollNameOf(kind, rule))) return;
    const legs = await legsAtBroker(cache, primary, rule, next);
    if (legs === 'unknown') continue;
    if (legs === 'missing' && isStillWaiting(cache, waiting)) {
      const rows = storyOf(cache, primary.id) ?? [];
      const open = [rule, next].flatMap((each) => openLegsOf(each, rows));
      endRule(cache, primary, waiting, open, 'was cut off by a reload');
    }
    return;
  }
};

/** Looks after the rules that were waiting for their new legs when the last page ended. */
export const endRulesCutOff = (cache: QueryClient, indexIds: readonly InstrumentId[]): void => {
  for (const indexId of indexIds) {
    for (const kind of bandKinds) {
      const waiting = readBandRules(cache, kind, indexId).filter(({ isApplied }) => isApplied);
      for (const rule of waiting) void endIfCutOff({ kind, rule, indexId }, cache);
    }
  }
};
