import { enqueueSnackbar } from 'notistack';
import { type MarketTick, syntheticFuturesPriceKey } from '../../marketdata';
import { type NavInsData, navInsDataKey, now, type PositionsStoryRow } from '../../model';
import type { Direction } from '../../orderupdates';
import { useUpdatedStraddle as legsOfRoll } from '../../orderupdates/page';
import { readStrikeKey, storyOf } from '../engines/heldPositions';
import {
  type BandRule,
  bandKeyOf,
  bandKinds,
  breakOf,
  rollNameOf,
  strikesOf,
} from '../engines/rolling/bandRules';
import { rearmRolledRules } from '../engines/rolling/keepBandRules';
import { changeBandRules, readBandRules } from '../engines/rolling/ruleLists';
import { mustWait, ordersEnded, placeForRule } from '../engines/ruleOrders';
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

/** Rolls the straddles, then the strangles of an underlying whose price has left their band. */
export const handleBandRules = (
  { ExchangeInstrumentID: id, LastTradedPrice }: MarketTick,
  page: TickPage,
) => {
  const { cache, primary } = page;
  for (const kind of bandKinds) {
    for (const rule of readBandRules(cache, kind, id)) {
      const price = rule.isSynth ? Number(cache.getQueryData(syntheticFuturesPriceKey)) : LastTradedPrice;
      const direction = !rule.isApplied && breakOf(rule, price);
      if (!direction) continue;
      const rows = storyOf(cache, primary.id);
      const selection = cache.getQueryData(navInsDataKey);
      if (!rows || !selection?.instrumentExpiry) continue;

      const orders = decideBandRoll(rule, direction, rows, selection);
      const name = rollNameOf(kind, rule);
      const closed = rows.filter((row) =>
        orders.some((leg) => leg.isExit && leg.tradingSymbol === row.tradingSymbol),
      );
      if (mustWait(page, name, closed)) continue;
      const isIt = (each: BandRule) => !each.isApplied && bandKeyOf(each) === bandKeyOf(rule);
      changeBandRules(cache, kind, id, (rules) =>
        rules.map((each) => (isIt(each) ? { ...each, isApplied: true, appliedAction: direction } : each)),
      );
      if (orders.length === 0) continue;
      void placeForRule(page, name, { orders, logContext: logContextOf(rule, price), isRoll: true })
        .then(() => ordersEnded(page, name))
        .then(() => {
          rearmRolledRules(cache, id, storyOf(cache, primary.id) ?? []);
          const isLeft = (each: BandRule) => each.isApplied === true && bandKeyOf(each) === bandKeyOf(rule);
          if (!readBandRules(cache, kind, id).some(isLeft)) return;
          changeBandRules(cache, kind, id, (rules) => rules.filter((each) => !isLeft(each)));
          enqueueSnackbar(`${name}: its roll has not gone through, and the rule has ended.`, {
            variant: 'error',
          });
        });
    }
  }
};
