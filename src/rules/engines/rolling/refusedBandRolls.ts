import type { QueryClient } from '@tanstack/react-query';
import { closeSnackbar, enqueueSnackbar } from 'notistack';
import { LATE_POSITIONS_MS, type OrderLeg } from '../../../execution';
import { isLeaving, quantityOrderedSince, readAccountBooks, readOpenOrders } from '../../../execution/page';
import {
  accountLabel,
  type BrokerAccount,
  freshKey,
  type InstrumentId,
  type PositionsStoryRow,
  pause,
  primaryBrokerKey,
  setting,
  userSettingsKey,
} from '../../../model';
import type { TickPage } from '../../ticks/followPositions';
import { closingLeg, storyOf } from '../heldPositions';
import { hasOrdersOut, isRolledAway, ordersEnded } from '../ruleOrders';
import {
  areLegsOpen,
  type BandKind,
  type BandRule,
  bandKeyOf,
  bandKinds,
  isLegOf,
  openLegsOf,
  rolledRule,
  rollNameOf,
} from './bandRules';
import { positionsToRoll } from './decideRolling';
import { changeBandRules, readBandRules, readRollingRules } from './ruleLists';

/** A rejected order is placed again after a second. */
const RETRY_PATIENCE_MS = 3000;
const LOOK_AGAIN_MS = 1000;

/** A straddle or strangle rule that waits for the legs of its roll. */
interface WaitingRule {
  kind: BandKind;
  rule: BandRule;
  indexId: InstrumentId;
}

/** With what it has ordered, and the positions by which that was decided. */
interface BandRoll extends WaitingRule {
  orders: readonly OrderLeg[];
  rows: readonly PositionsStoryRow[];
  /** On the page's clock. */
  placedAt: number;
}

const retriesEnded = async (page: TickPage, name: string): Promise<void> => {
  do {
    await ordersEnded(page, name);
    await pause(RETRY_PATIENCE_MS);
  } while (hasOrdersOut(page, name));
};

/** Whether the leg opens nothing, for as much is held on the other side: a hedge, say. */
const isNetted = (leg: OrderLeg, row: PositionsStoryRow): boolean =>
  leg.tradingSymbol === row.tradingSymbol &&
  leg.action === closingLeg(row).action &&
  Math.abs(leg.netQuantity) <= Math.abs(row.netQuantity);

/** What keeps a new leg from coming at all. One that is late or unclear still may. */
const whyMissing = ({ cache, primary, settings }: TickPage, { orders, rows, placedAt }: BandRoll) => {
  if (setting(settings, 'disable_primary')) return undefined;
  const entries = orders.filter(({ isExit }) => !isExit);
  const isRefused = ({ tradingSymbol, action }: OrderLeg) =>
    quantityOrderedSince(cache, primary.id, tradingSymbol, action, placedAt) === 0;
  if (entries.some(isRefused)) return 'was refused';
  const netted = entries.filter((leg) => rows.some((row) => isNetted(leg, row)));
  const options = netted.map(({ tradingSymbol }) => tradingSymbol).join(', ');
  return options ? `was netted against the position in ${options}` : undefined;
};

const isStillWaiting = (cache: QueryClient, { kind, rule, indexId }: WaitingRule): boolean =>
  readBandRules(cache, kind, indexId).some(isWaiting(rule));

const isWaiting = (rule: BandRule) => (each: BandRule) =>
  each.isApplied === true && bandKeyOf(each) === bandKeyOf(rule);

/** Another rule of the rolling form may roll the leg as well. */
const isWatched = (cache: QueryClient, indexId: InstrumentId, leg: PositionsStoryRow): boolean =>
  readRollingRules(cache, indexId).some((rule) => positionsToRoll(rule, [leg]).length > 0) ||
  bandKinds.some((kind) =>
    readBandRules(cache, kind, indexId).some((rule) => !rule.isApplied && isLegOf(rule, leg.tradingSymbol)),
  );

/** The notice stays for as long as a leg that it names is open, and no other rule watches it. */
const tellEnded = async (
  cache: QueryClient,
  primary: BrokerAccount,
  { kind, rule, indexId }: WaitingRule,
  why: string,
  open: readonly PositionsStoryRow[],
  otherwise: 'error' | 'info' = 'error',
): Promise<void> => {
  const unwatched = open.filter((leg) => !isWatched(cache, indexId, leg));
  const legs = unwatched.map(({ tradingSymbol }) => tradingSymbol);
  const outcome = `${rollNameOf(kind, rule)}: ${why}, and the rule has ended.`;
  const notice = legs.length > 0 ? `${outcome} No rule watches ${legs.join(', ')} now.` : outcome;
  const key = freshKey();
  const persist = legs.length > 0;
  const variant = persist ? 'error' : otherwise;
  enqueueSnackbar(notice, { variant, brokerId: accountLabel(primary), key, persist });
  if (!persist) return;
  const isUnwatched = (leg: PositionsStoryRow) =>
    legs.includes(leg.tradingSymbol) && leg.netQuantity !== 0 && !isWatched(cache, indexId, leg);
  // While the positions are being read anew they are not known to be closed.
  do await pause(LOOK_AGAIN_MS);
  while (storyOf(cache, primary.id)?.some(isUnwatched) ?? true);
  closeSnackbar(key);
};

const endRule = (
  cache: QueryClient,
  primary: BrokerAccount,
  waiting: WaitingRule,
  open: readonly PositionsStoryRow[],
  what: string,
): void => {
  const { kind, rule, indexId } = waiting;
  changeBandRules(cache, kind, indexId, (rules) => rules.filter((each) => !isWaiting(rule)(each)));
  void tellEnded(cache, primary, waiting, `its roll ${what}`, open);
};

/** For a rule that has ended because a leg was closed: says so where that was another rule's doing. */
export const tellIfRolledAway = (
  page: Pick<TickPage, 'cache' | 'primary'>,
  ended: WaitingRule,
  rows: readonly PositionsStoryRow[],
): void => {
  const { cache, primary } = page;
  const legs = rows.filter(({ tradingSymbol }) => isLegOf(ended.rule, tradingSymbol));
  const isGone = ({ tradingSymbol }: PositionsStoryRow) => isRolledAway(page, tradingSymbol);
  if (!legs.some((row) => row.netQuantity === 0 && isGone(row))) return;
  const isLeft = (row: PositionsStoryRow) => !isGone(row) && !isLeaving(cache, primary.id, row);
  const open = openLegsOf(ended.rule, rows).filter(isLeft);
  void tellEnded(cache, primary, ended, 'another rule has moved a leg', open, 'info');
};

/**
 * Ends a rule whose new legs do not come: it would wait unseen, and take over another straddle that is sold at their
 * strike later.
 */
export const endIfMissing = async (roll: BandRoll, page: TickPage): Promise<void> => {
  const { cache, primary } = page;
  await retriesEnded(page, rollNameOf(roll.kind, roll.rule));
  const why = isStillWaiting(cache, roll) && whyMissing(page, roll);
  if (!why) return;
  const open = (storyOf(cache, primary.id) ?? []).filter(
    ({ netQuantity, tradingSymbol }) =>
      netQuantity !== 0 && roll.orders.some((leg) => leg.tradingSymbol === tradingSymbol),
  );
  endRule(cache, primary, roll, open, why);
};

/** The same for a rule whose legs belong to another contract than the selected one: nothing of them is rolled. */
export const endIfNotSelected = (waiting: WaitingRule, { cache, primary }: TickPage): void => {
  const open = openLegsOf(waiting.rule, storyOf(cache, primary.id) ?? []);
  if (open.length > 0) endRule(cache, primary, waiting, open, 'was due while another contract was selected');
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
    const isRead = orders && (await readAccountBooks(cache, primary.id));
    if (!isRead || orders.some(({ tradingSymbol }) => isLegOf(next, tradingSymbol))) return 'unknown';
    // Positions that lack the roll still show the old legs.
    for (const { tradingSymbol } of openLegsOf(rule, storyOf(cache, primary.id) ?? []))
      if (!(await readAccountBooks(cache, primary.id, tradingSymbol))) return 'unknown';
  }
  return areLegsOpen(next, storyOf(cache, primary.id) ?? []) ? 'open' : 'missing';
};

/** The same for a rule that an earlier page has left waiting: it was loaded anew in the midst of the roll. */
const endIfCutOff = async (waiting: WaitingRule, cache: QueryClient): Promise<void> => {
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

/** For the rules that the page has found in storage. */
export const endRulesCutOff = (cache: QueryClient, indexIds: readonly InstrumentId[]): void => {
  for (const indexId of indexIds) {
    for (const kind of bandKinds) {
      const waiting = readBandRules(cache, kind, indexId).filter(({ isApplied }) => isApplied);
      for (const rule of waiting) void endIfCutOff({ kind, rule, indexId }, cache);
    }
  }
};
