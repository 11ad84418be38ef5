import { type IndexMetricsSample, inPaise } from '../../model';
import type { AtmValuesEntry } from '../records';

/** The last prices above 0. They stand in for what the ATM values lack for a moment. */
export type GoodValues = Partial<Omit<IndexMetricsSample, 'timestamp' | 'vix'>>;

const firstPositive = (...values: (number | undefined)[]): number | undefined =>
  values.find((value) => value !== undefined && value > 0);

const sumOf = (call: number | undefined, put: number | undefined): number | undefined =>
  call && put ? call + put : undefined;

/** An index's sample of this minute; none while no spot is known. `quote` is the index's own last price. */
export const takeSample = (
  minute: number,
  atm: AtmValuesEntry,
  quote: number | undefined,
  good: GoodValues,
): IndexMetricsSample | undefined => {
  const spot = firstPositive(atm.spotPrice || quote, good.spotPrice);
  if (!spot) return undefined;
  const rawCall = atm.ceQuote ?? atm.ceInitialQuote;
  const rawPut = atm.peQuote ?? atm.peInitialQuote;
  const call = firstPositive(rawCall, good.ceQuote);
  const put = firstPositive(rawPut, good.peQuote);
  const rawStraddle = (atm.atmValue ?? atm.InitialAtmValue) || sumOf(rawCall, rawPut);
  return {
    timestamp: minute,
    atmStraddle: inPaise(firstPositive(rawStraddle, sumOf(call, put), good.atmStraddle) ?? 0),
    atmStrike: Math.round(firstPositive(atm.atmPrice || atm.initial_atm_Price, good.atmStrike) ?? 0),
    spotPrice: inPaise(spot),
    syntheticPrice: inPaise(firstPositive(atm.syntheticFuturesPrice, good.syntheticPrice) ?? spot),
    vix: 0,
    ...(call && { ceQuote: inPaise(call) }),
    ...(put && { peQuote: inPaise(put) }),
  };
};

/** Whether two samples are the same. The price of a call or a put alone does not make a new one. */
export const isSameSample = (one: IndexMetricsSample | undefined, other: IndexMetricsSample): boolean =>
  (['timestamp', 'spotPrice', 'syntheticPrice', 'atmStraddle', 'atmStrike'] as const).every(
    (field) => one?.[field] === other[field],
  );

/** Each minute keeps its last sample. If the clock was set back, nothing is recorded until it has caught up. */
export const withSample = (
  samples: IndexMetricsSample[],
  sample: IndexMetricsSample,
): IndexMetricsSample[] => {
  const lastMinute = samples.at(-1)?.timestamp ?? 0;
  if (lastMinute > sample.timestamp) return samples;
  return [...(lastMinute === sample.timestamp ? samples.slice(0, -1) : samples), sample];
};
