import type { OrderLeg } from '../../execution';
import { atmValuesKey, type MarketTick, syntheticFuturesPriceKey } from '../../marketdata';
import {
  hasExpired,
  type InstrumentId,
  type NavInsData,
  navInsDataKey,
  now,
  type PositionsStoryRow,
  readSymbol,
} from '../../model';
import type { Direction } from '../../orderupdates';
import { useUpdatedStraddle as legsOfRoll } from '../../orderupdates/page';
import { isOfSelected, rowsOfRule } from '../engines/contractOfRule';
import { heldBackBy } from '../engines/heldBackBy';
import { readStrikeKey, selectionOf, storyOf } from '../engines/heldPositions';
import {
  type BandKind,
  type BandRule,
  bandKinds,
  breakOf,
  describeBandRule,
  openLegsOf,
  rollNameOf,
  strikesOf,
} from '../engines/rolling/bandRules';
import { tellEnded } from '../engines/rolling/endedBandRules';
import { hasMovedOn, rearmRolledRules } from '../engines/rolling/keepBandRules';
import {
  armIfOverLimit,
  endIfRefused,
  endNotSelected,
  endWithContract,
} from '../engines/rolling/refusedBandRolls';
import { changeBandRules, readBandRules } from '../engines/rolling/ruleLists';
import { isPausing, mustWait, ordersEnded, placeForRule } from '../engines/ruleOrders';
import { tellTraded } from '../engines/tellTraded';
import type { TickPage } from './tickPage';

/** The orders that roll the legs of a straddle or strangle, those of the selected contract only. */
const decideBandRoll = (
  rule: BandRule,
  direction: Direction,
  rows: readonly PositionsStoryRow[],
  selection: NavInsData,
) =>
  Object.entries(strikesOf(rule)).flatMap(([type, key]) => {
    const { strike, underlying } = readStrikeKey(key);
    return legsOfRoll(direction, strike, rows, underlying, selection, type, rule.shiftingPoints);
  });

/** Whether the orders roll only calls or only puts. No pair is left then that the rule could roll again, so it ends. */
const hasOneLeg = (orders: readonly OrderLeg[]): boolean =>
  new Set(orders.map(({ tradingSymbol }) => readSymbol(tradingSymbol).type)).size === 1;

const logContextOf = (rule: BandRule, ltp: number) => {
  const { upperBound, lowerBound, isSynth, nextInterval, shiftingPoints } = rule;
  const [ceStrike, peStrike] = Object.values(strikesOf(rule)).map((key) => readStrikeKey(key).strike);
  return {
    ...('strike' in rule ? { strike: ceStrike } : { ceStrike, peStrike }),
    upperBound,
    lowerBound,
    ltp,
    isSynth,
    nextInterval,
    shiftingPoints,
    message: `${'strike' in rule ? 'Straddle' : 'Strangle'} Rule Triggered`,
    executedAt: now(),
  };
};

/** A straddle or strangle whose underlying has left its band. */
interface Break {
  kind: BandKind;
  rule: BandRule;
  indexId: InstrumentId;
  direction: Direction;
  price: number;
}

const placeRoll = async (broken: Break, orders: OrderLeg[], page: TickPage): Promise<void> => {
  const { kind, rule, indexId, price } = broken;
  const { cache, primary } = page;
  const name = rollNameOf(kind, rule);
  const placedAt = performance.now();
  const answer = placeForRule(page, name, { orders, logContext: logContextOf(rule, price), isRoll: true });
  void tellTraded(`${kind} rule`, orders, answer);
  const roll = { kind, rule, indexId, orders, placedAt };
  void answer.then((result) => result === 'refused' && armIfOverLimit(roll, page));
  const ended = ordersEnded(page, name);
  if (hasOneLeg(orders))
    return tellEnded(cache, primary, broken, { why: 'it had one leg only', legs: orders, orders: ended });
  await ended;
  rearmRolledRules(cache, indexId, storyOf(cache, primary.id) ?? []);
  await endIfRefused(roll, page);
};

const rollBand = (broken: Break, page: TickPage): void => {
  const { kind, rule, indexId, direction } = broken;
  const { cache, primary } = page;
  const rows = storyOf(cache, primary.id);
  const selection = cache.getQueryData(navInsDataKey);
  if (!rows || !selection?.instrumentExpiry) return;
  const isMoving = hasMovedOn(cache, rule, rows);
  const legs = openLegsOf(rule, isMoving ? rows : rowsOfRule(cache, rule, rows));
  // Positions that come late are still to be rolled.
  if (legs.length === 0) return;
  const isDue = isMoving || isOfSelected(cache, rule);
  const orders = isDue ? decideBandRoll(rule, direction, rows, selection) : [];
  const name = rollNameOf(kind, rule);
  const closed = rows.filter((row) =>
    orders.some((leg) => leg.isExit && leg.tradingSymbol === row.tradingSymbol),
  );
  if (mustWait(page, name, closed) || heldBackBy(page, name, orders)) return;
  // Several rules may have come to the same strike. Their bands tell them apart.
  const isIt = (each: BandRule) => !each.isApplied && describeBandRule(each) === describeBandRule(rule);
  changeBandRules(cache, kind, indexId, (rules) => {
    const its = rules.find(isIt);
    return rules.flatMap((each) => {
      if (each !== its) return each;
      return hasOneLeg(orders) ? [] : { ...each, isApplied: true, appliedAction: direction };
    });
  });
  if (orders.length > 0) void placeRoll(broken, orders, page);
  else endNotSelected(broken, legs, page);
};

/** The synthetic future of the selected contract or, for a rule beside it, that of its own index's next expiry. */
const syntheticFutureFor = (rule: BandRule, { cache, primary }: TickPage): number => {
  const { underlying } = readStrikeKey(strikesOf(rule).CE);
  const isInSelected = () =>
    isOfSelected(cache, rule) || hasMovedOn(cache, rule, storyOf(cache, primary.id) ?? []);
  return Number(
    underlying === selectionOf(cache).underlying && isInSelected()
      ? cache.getQueryData(syntheticFuturesPriceKey)
      : cache.getQueryData(atmValuesKey)?.[underlying]?.syntheticFuturesPrice,
  );
};

/** Rolls the straddles, then the strangles of an underlying whose price has left their band. */
export const handleBandRules = (
  { ExchangeInstrumentID: indexId, LastTradedPrice }: MarketTick,
  page: TickPage,
): void => {
  const { cache } = page;
  for (const kind of bandKinds) {
    for (const rule of readBandRules(cache, kind, indexId)) {
      const isOver = hasExpired(rule.contract);
      if (isOver) endWithContract({ kind, rule, indexId }, page);
      if (isOver || rule.isApplied) continue;
      const price = rule.isSynth ? syntheticFutureFor(rule, page) : LastTradedPrice;
      const direction = breakOf(rule, price);
      if (direction && !isPausing(cache, rollNameOf(kind, rule)))
        rollBand({ kind, rule, indexId, direction, price }, page);
    }
  }
};
