import { type PositionsStoryRow, readSymbol } from '../model';
import type { InstrumentId } from './records';

/** An option that needs a price. */
export interface PricedLeg {
  underlying: string;
  id: InstrumentId;
}

/** The options of the selected contract's strike map. */
export const legsOfChain = (underlying: string, strikes: ReadonlyMap<string, InstrumentId>): PricedLeg[] =>
  [...strikes.values()].flatMap((id) => (id ? [{ underlying, id }] : []));

/** The legs of the open positions, and the strikes to which they may be moved. */
export const legsOfPositions = (positions: readonly PositionsStoryRow[]): PricedLeg[] =>
  positions
    .filter(({ netQuantity }) => netQuantity !== 0)
    .flatMap(({ instrument, instrumentId, moveAwayInstrumentId, closeAwayInstrumentId, moveToStrikes }) => [
      ...[moveAwayInstrumentId, closeAwayInstrumentId, instrumentId].map((id) => ({
        underlying: instrument,
        id,
      })),
      ...moveToStrikes.map((strike) => ({
        underlying: readSymbol(strike.tradingSymbol).underlying,
        id: strike.instrumentId,
      })),
    ])
    .filter(({ id }) => id);

/** The instruments that the store's custom strike map holds by their trading symbols. */
export const legsOfCustomStrikes = (strikes: ReadonlyMap<string, InstrumentId>): PricedLeg[] =>
  [...strikes].flatMap(([tradingSymbol, id]) =>
    id ? [{ underlying: readSymbol(tradingSymbol).underlying, id }] : [],
  );
