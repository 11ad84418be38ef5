import type { OrderLeg } from '../../execution';
import { type MarketTick, syntheticFuturesPriceKey } from '../../marketdata';
import {
  type InstrumentId,
  type NavInsData,
  navInsDataKey,
  now,
  type PositionsStoryRow,
  readSymbol,
} from '../../model';
import type { Direction } from '../../orderupdates';
import { useUpdatedStraddle as legsOfRoll } from '../../orderupdates/page';
import { closingLeg, readStrikeKey, storyOf } from '../engines/heldPositions';
import {
  type BandKind,
  type BandRule,
  bandKinds,
  breakOf,
  describeBandRule,
  rollNameOf,
  strikesOf,
} from '../engines/rolling/bandRules';
import { tellEnded } from '../engines/rolling/endedBandRules';
import { rearmRolledRules } from '../engines/rolling/keepBandRules';
import { endIfNotSelected, endIfRefused } from '../engines/rolling/refusedBandRolls';
import { changeBandRules, readBandRules } from '../engines/rolling/ruleLists';
import { mustWait, ordersEnded, placeForRule } from '../engines/ruleOrders';
import { isOverStrikeLimit, isRefusedAt } from '../engines/strikeLimit';
import { tellTraded } from '../engines/tellTraded';
import type { TickPage } from './followPositions';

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

/** Whether as much is held there on the other side, as a hedge perhaps: then the order opens nothing. */
const onlyCloses = ({ tradingSymbol, action, netQuantity }: OrderLeg, rows: readonly PositionsStoryRow[]) =>
  rows.some(
    (row) =>
      row.tradingSymbol === tradingSymbol &&
      closingLeg(row).action === action &&
      Math.abs(row.netQuantity) >= Math.abs(netQuantity),
  );

/** What a roll leaves where that is no call and put that the rule could roll again, and why. */
const lastLegs = (orders: readonly OrderLeg[], rows: readonly PositionsStoryRow[]) => {
  const entries = orders.filter(({ isExit }) => !isExit);
  const met = entries.filter((leg) => onlyCloses(leg, rows));
  const closed = met.map((leg) => `${Math.abs(leg.netQuantity)} of your ${leg.tradingSymbol}`).join(', ');
  const legs = orders.filter((leg) => !met.includes(leg));
  if (closed) return { legs, why: `its roll closes ${closed}` };
  const types = new Set(entries.map(({ tradingSymbol }) => readSymbol(tradingSymbol).type));
  return types.size === 1 ? { legs, why: 'it had one leg only' } : undefined;
};

const logContextOf = (rule: BandRule, ltp: number) => {
  const { upperBound, lowerBound, isSynth, nextInterval, shiftingPoints } = rule;
  const [ceStrike, peStrike] = Object.values(strikesOf(rule)).map((key) => readStrikeKey(key).strike);
  return {
    ...('strike' in rule ? { strike: ceStrike } : { ceStrike, peStrike }),
    ...{ upperBound, lowerBound, ltp, isSynth, nextInterval, shiftingPoints },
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

interface BandRoll {
  orders: OrderLeg[];
  /** Where the rule has ended with it. */
  last: ReturnType<typeof lastLegs>;
}

const placeRoll = async (broken: Break, { orders, last }: BandRoll, page: TickPage): Promise<void> => {
  const { kind, rule, indexId, price } = broken;
  const { cache, primary } = page;
  const name = rollNameOf(kind, rule);
  const placedAt = performance.now();
  tellTraded(`${kind} rule`, orders);
  void placeForRule(page, name, { orders, logContext: logContextOf(rule, price), isRoll: true });
  const ended = ordersEnded(page, name);
  if (last) return tellEnded(cache, primary, broken, { ...last, orders: ended });
  await ended;
  rearmRolledRules(cache, indexId, storyOf(cache, primary.id) ?? []);
  await endIfRefused({ kind, rule, indexId, orders, placedAt }, page);
};

const rollBand = (broken: Break, page: TickPage): void => {
  const { kind, rule, indexId, direction } = broken;
  const { cache, primary } = page;
  const rows = storyOf(cache, primary.id);
  const selection = cache.getQueryData(navInsDataKey);
  if (!rows || !selection?.instrumentExpiry) return;
  const orders = decideBandRoll(rule, direction, rows, selection);
  const name = rollNameOf(kind, rule);
  const closed = rows.filter((row) =>
    orders.some((leg) => leg.isExit && leg.tradingSymbol === row.tradingSymbol),
  );
  if (mustWait(page, name, closed) || isOverStrikeLimit(cache, name, direction, orders)) return;
  // Another rule may have come to the same strike, with a band of its own.
  const isIt = (each: BandRule) => !each.isApplied && describeBandRule(each) === describeBandRule(rule);
  const last = lastLegs(orders, rows);
  changeBandRules(cache, kind, indexId, (rules) => {
    const its = rules.find(isIt);
    return rules.flatMap((each) => {
      if (each !== its) return each;
      return last ? [] : { ...each, isApplied: true, appliedAction: direction };
    });
  });
  if (orders.length > 0) void placeRoll(broken, { orders, last }, page);
  else endIfNotSelected(broken, page);
};

/** Rolls the straddles, then the strangles of an underlying whose price has left their band. */
export const handleBandRules = (
  { ExchangeInstrumentID: indexId, LastTradedPrice }: MarketTick,
  page: TickPage,
): void => {
  const { cache } = page;
  for (const kind of bandKinds) {
    for (const rule of readBandRules(cache, kind, indexId)) {
      if (rule.isApplied) continue;
      const price = rule.isSynth ? Number(cache.getQueryData(syntheticFuturesPriceKey)) : LastTradedPrice;
      const direction = breakOf(rule, price);
      const isRefused = isRefusedAt(cache, rollNameOf(kind, rule), direction);
      if (direction && !isRefused) rollBand({ kind, rule, indexId, direction, price }, page);
    }
  }
};
