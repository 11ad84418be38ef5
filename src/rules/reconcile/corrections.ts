import { type CopyTerms, multiplierOf, type OrderLeg, shareInLots, shiftedSymbol } from '../../execution';
import {
  type BrokerAccount,
  type ContractExpirations,
  getInstrumentDetails,
  isOn,
  readSymbol,
  seriesOf,
  type TradingSymbol,
} from '../../model';
import type { Holding } from '../../orderupdates';

/** The lot size of an option; 0 when it is unknown. */
export type LotSizeOf = (tradingSymbol: TradingSymbol) => number;

/** Looks each contract up once: the positions window asks for a thousand options several times a second. */
export const lotSizes = (contracts: ContractExpirations | undefined): LotSizeOf => {
  const known = new Map<string, number>();
  return (tradingSymbol) => {
    const { underlying, expiry } = readSymbol(tradingSymbol);
    const contract = `${underlying} ${expiry}`;
    const lotSize = known.get(contract) ?? getInstrumentDetails(contracts, underlying, expiry).LotSize;
    known.set(contract, lotSize);
    return lotSize;
  };
};

export const openRows = <Row extends Holding>(rows: readonly Row[]): Row[] =>
  rows.filter((row) => row && row.netQuantity !== 0);

/** What an account holds of underlyings whose multiplier is 0, which only the trader closes. */
export const uncopiedRows = <Row extends Holding>(held: readonly Row[], terms: CopyTerms): Row[] =>
  openRows(held).filter(
    ({ tradingSymbol }) => multiplierOf(terms, readSymbol(tradingSymbol).underlying) <= 0,
  );

/** The order that changes a holding by that much, up or down. */
export const legFor = (tradingSymbol: TradingSymbol, change: number): OrderLeg => ({
  tradingSymbol,
  action: change > 0 ? 'BUY' : 'SELL',
  netQuantity: Math.abs(change),
});

type Terms = CopyTerms & Pick<BrokerAccount, 'thirdPartyLowerCopy'>;

interface Comparison {
  primary: readonly Holding[];
  held: readonly Holding[];
  terms: Terms;
  lotSizeOf: LotSizeOf;
  /** How a target is rounded to whole lots. */
  rounding: 'upper' | 'lower';
}

export interface Corrections {
  legs: OrderLeg[];
  /** The legs that correct more than the rounding of copies to whole lots explains. */
  amiss: OrderLeg[];
  /** The options that are left out because their lot size is unknown. */
  unsized: TradingSymbol[];
}

/**
 * Whether an account holds its share of the primary's position, to less than a lot. One that takes a smaller copy as a
 * whole lot must hold something.
 */
const hasShare = (share: number, held: number, lotSize: number, { thirdPartyLowerCopy }: Terms): boolean =>
  Math.abs(share - held) < lotSize && (held !== 0 || !isOn(thirdPartyLowerCopy));

type Holdings = ReadonlyMap<TradingSymbol, number>;

/** The units of a series that are sold and not covered by what is bought of it. */
const nakedIn = (series: string, holdings: Holdings): number => {
  const ofSeries = [...holdings].filter(([symbol]) => seriesOf(symbol) === series);
  return Math.max(0, -ofSeries.reduce((sum, [, net]) => sum + net, 0));
};

/**
 * Whether an account has sold at least one lot more without cover than its share of the primary's uncovered lots,
 * although the primary has hedges. Rounding alone can cause that.
 */
const lacksHedge = (
  series: string,
  { held, expected }: Record<'held' | 'expected', Holdings>,
  multiplier: number,
  lotSize: number,
): boolean =>
  [...expected].some(([symbol, net]) => net > 0 && seriesOf(symbol) === series) &&
  nakedIn(series, held) - nakedIn(series, expected) * multiplier >= lotSize;

/** The orders that bring a family account to the primary's positions times its multiplier, and none beyond. */
export const findCorrections = ({ primary, held, terms, lotSizeOf, rounding }: Comparison): Corrections => {
  const expected = new Map(
    openRows(primary).map((row) => [shiftedSymbol(terms, row.tradingSymbol), row.netQuantity]),
  );
  const holdings = new Map(openRows(held).map((row) => [row.tradingSymbol, row.netQuantity]));
  const corrections: Corrections = { legs: [], amiss: [], unsized: [] };
  for (const symbol of new Set([...expected.keys(), ...holdings.keys()])) {
    const multiplier = multiplierOf(terms, readSymbol(symbol).underlying);
    if (multiplier <= 0) continue;
    const lotSize = lotSizeOf(symbol);
    if (!lotSize) {
      corrections.unsized.push(symbol);
      continue;
    }
    const scaled = (expected.get(symbol) ?? 0) * multiplier;
    const units = Math.round(Math.abs(scaled));
    const target = units && Math.sign(scaled) * shareInLots(rounding, units, lotSize);
    const present = holdings.get(symbol) ?? 0;
    const lots = Math.trunc((target - present) / lotSize);
    if (!lots) continue;
    const leg = legFor(symbol, lots * lotSize);
    corrections.legs.push(leg);
    const isNaked = () =>
      leg.action === 'BUY' && lacksHedge(seriesOf(symbol), { held: holdings, expected }, multiplier, lotSize);
    if (!hasShare(Math.sign(scaled) * units, present, lotSize, terms) || isNaked())
      corrections.amiss.push(leg);
  }
  return corrections;
};
