import { type ChainStrike, type PositionsStoryRow, readSymbol, type XtsInstrument } from '../../model';
import { legsOfCustomStrikes, legsOfPositions } from '../pricedLegs';
import type { InstrumentId, XtsInstrumentRef } from '../records';
import type { ListedOption, Reach, StrikeMap } from '../strikeMap';
import { refOfInstrument } from './instrumentRefs';

/** The strike map reaches far out of the money, and only a little way into it. */
export const XTS_REACH: Reach = { CE: { below: 10, above: 70 }, PE: { below: 70, above: 10 } };

export const xtsOption = (row: XtsInstrument): ListedOption => ({
  strike: Number(row.StrikePrice),
  type: readSymbol(row.displayName).type ?? '',
  id: Number(row.ExchangeInstrumentID),
});

/** What the option chain shows and the server does not send yet. */
export const unsubscribedStrikes = (
  shown: readonly ChainStrike[],
  strikes: StrikeMap,
  underlying: string,
  subscribed: readonly number[],
): XtsInstrumentRef[] => {
  const ids = shown.map(({ strike, derivativeType }) => Number(strikes.get(strike + derivativeType) ?? 0));
  return unsubscribed(
    ids.map((id) => refOfInstrument(id, underlying)),
    subscribed,
  );
};

/** Everything beside the chain that needs a price and that the server does not send yet. */
export const unsubscribedLegs = (
  positions: readonly PositionsStoryRow[],
  customStrikes: ReadonlyMap<string, InstrumentId>,
  subscribed: readonly number[],
): XtsInstrumentRef[] => {
  const legs = [...legsOfPositions(positions), ...legsOfCustomStrikes(customStrikes)];
  return unsubscribed(
    legs.map(({ underlying, id }) => refOfInstrument(Number(id), underlying)),
    subscribed,
  );
};

/** Leaves out instruments that are subscribed already, that come twice, or that have no id. */
const unsubscribed = (refs: XtsInstrumentRef[], subscribed: readonly number[]): XtsInstrumentRef[] => {
  const taken = new Set([0, ...subscribed]);
  return refs.filter(({ exchangeInstrumentID: id }) => !taken.has(id) && taken.add(id));
};
