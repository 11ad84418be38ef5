import type { BrokersAlias } from '../../src/model';
import type { Contract } from '../market/contracts';
import type { Market, Spot } from '../market/market';

/** Where an instrument trades: on one of the two exchanges, as an index or share or as an option on it. */
export interface Place {
  exchange: 'NSE' | 'BSE';
  isSpot: boolean;
}

const bseIndices = ['SENSEX', 'BANKEX'];

export const placeOf = (instrument: Contract | Spot): Place =>
  'value' in instrument
    ? { exchange: bseIndices.includes(instrument.name) ? 'BSE' : 'NSE', isSpot: true }
    : { exchange: instrument.underlying.exchange, isSpot: false };

/**
 * The instrument that a client asks for by an id, which must be a text, in the form that `sendPrices` takes. Empty when
 * the broker does not list it at the place that the request names; `null` is a place that the broker does not know.
 */
export const listed = (
  market: Market,
  broker: BrokersAlias,
  id: unknown,
  place?: Place | null,
): [id: string, instrument: Contract | Spot][] => {
  const instrument = typeof id === 'string' && market.instrument(broker, id);
  if (!instrument || place === null) return [];
  const { exchange, isSpot } = placeOf(instrument);
  return !place || (place.exchange === exchange && place.isSpot === isSpot) ? [[id, instrument]] : [];
};
