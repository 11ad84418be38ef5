import type { OrderLeg } from '../../../execution';
import { type Hedging, hedgeStrikeOf, type OptionType } from '../../../model';
import type { MultilegRule } from '../../records';
import { strikeFromOffsetLabel } from '../../strikeLabels';
import { readNumber } from '../../typedNumbers';
import { buildHedgeLeg, buildOrderLeg } from '../orderLegs';
import type { SelectedContract } from '../selectedContract';

/** The contract in which an entry's legs are placed, and how far out their hedges lie. */
export interface EntryMarket {
  contract: Pick<SelectedContract, 'underlying' | 'expiry' | 'atmStrike' | 'interval'>;
  hedging: Hedging;
}

/** The strikes of the call and the put. 0 means no leg on that side. */
export type EntryStrikes = Record<OptionType, number>;

interface EntryOrder {
  orderSide: OrderLeg['action'];
  quantity: number;
  hedgeFlag: boolean;
}

export const CALL_AND_PUT = ['CE', 'PE'] as const;

/**
 * Whether the watched price has reached the entry price, or gone beyond it, from where it stood when the rule was
 * saved. A level that was passed unseen counts as well.
 */
export const hasReachedEntry = (
  rule: Pick<MultilegRule, 'atmEntryPrice' | 'atmAmount'>,
  price: number,
): boolean => {
  const level = readNumber(rule.atmEntryPrice);
  if (level === undefined || !price) return false;
  return (rule.atmAmount >= level && price <= level) || (rule.atmAmount <= level && price >= level);
};

const legsAt = ({ contract }: EntryMarket, strikes: EntryStrikes, { orderSide, quantity }: EntryOrder) =>
  CALL_AND_PUT.filter((type) => strikes[type]).map((type) =>
    buildOrderLeg(contract, type, strikes[type], orderSide, quantity),
  );

const hedgesOf = ({ contract, hedging }: EntryMarket, strikes: EntryStrikes, order: EntryOrder) =>
  CALL_AND_PUT.filter((type) => strikes[type] && order.hedgeFlag && order.orderSide === 'SELL').map((type) =>
    buildHedgeLeg(contract, type, hedgeStrikeOf(hedging, type, strikes[type]), order.quantity),
  );

/** A call, a put or both, and behind them the hedge of each one that is sold. */
export const entryLegs = (market: EntryMarket, strikes: EntryStrikes, order: EntryOrder): OrderLeg[] => [
  ...legsAt(market, strikes, order),
  ...hedgesOf(market, strikes, order),
];

/** A call and a put at each level from the start outward, and the hedges of all of them beyond the last level. */
export const multilegLegs = (market: EntryMarket, rule: MultilegRule): OrderLeg[] => {
  const { atmStrike, interval } = market.contract;
  const count = Number.parseInt(String(rule.strikeNumber), 10) || 1;
  const levelAt = (place: number): EntryStrikes => ({
    CE: strikeFromOffsetLabel(rule.straddleStrike, atmStrike, interval, 'CE') + place * interval,
    PE: strikeFromOffsetLabel(rule.straddleStrike, atmStrike, interval, 'PE') - place * interval,
  });
  return [
    ...Array.from({ length: count }, (_, place) => legsAt(market, levelAt(place), rule)).flat(),
    ...hedgesOf(market, levelAt(count - 1), { ...rule, quantity: rule.quantity * count }),
  ];
};
