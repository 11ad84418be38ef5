import type { PayoffLeg } from '../../shell/records';
import type { PayoffPoint, PayoffResult } from '../records';

/** Index points that the range reaches beyond the outer strikes, on top of the premiums. */
const MARGIN = 500;
/** Sums of paise are not exact, so less than this many rupees counts as nothing. */
const NOISE = 1e-6;

const sum = (values: number[]) => values.reduce((total, value) => total + value, 0);
const signedQuantity = ({ action, qty }: PayoffLeg) => (action === 'Buy' ? qty : -qty);

const pointAt = (legs: readonly PayoffLeg[], price: number): PayoffPoint => {
  const profit = sum(
    legs.map((leg) => {
      const intrinsic = leg.type === 'CE' ? price - leg.strikePrice : leg.strikePrice - price;
      return signedQuantity(leg) * (Math.max(0, intrinsic) - leg.premium);
    }),
  );
  return { price, profit: Math.abs(profit) < NOISE ? 0 : profit };
};

const priceRangeOf = (legs: readonly PayoffLeg[]): number[] => {
  if (legs.length === 0) return [];
  const margin = MARGIN + sum(legs.map(({ premium }) => premium));
  const strikes = legs.map(({ strikePrice }) => strikePrice);
  const lowest = Math.floor(Math.min(...strikes) - margin);
  const highest = Math.ceil(Math.max(...strikes) + margin);
  return Array.from({ length: highest - lowest + 1 }, (_, step) => lowest + step);
};

/** The first points at or beyond the zero line. */
const crossingsOf = (curve: PayoffPoint[]): PayoffPoint[] =>
  curve.filter(({ profit }, place) => {
    const before = curve[place - 1]?.profit ?? 0;
    return (before < 0 && profit >= 0) || (before > 0 && profit <= 0);
  });

/** Where the straight line through an end of the curve crosses zero, at a price above 0. */
const crossingsOfLine = (legs: readonly PayoffLeg[], end: PayoffPoint, slope: number): PayoffPoint[] => {
  if (slope === 0) return [];
  const zero = Math.round(end.price - end.profit / slope);
  const around = [zero - 1, zero, zero + 1].map((price) => pointAt(legs, price));
  return crossingsOf(around).filter(({ price }) => price > 0);
};

/** What the legs of one underlying win or lose at one common expiry, at every whole price around their strikes. */
export const caculateLossAndProfit = (legs: readonly PayoffLeg[]): PayoffResult => {
  const netOf = (type: PayoffLeg['type']) => sum(legs.filter((leg) => leg.type === type).map(signedQuantity));
  const [calls, puts] = [netOf('CE'), netOf('PE')];
  const priceRange = priceRangeOf(legs);
  const curve = priceRange.map((price) => pointAt(legs, price));

  const [first, last] = [curve[0], curve.at(-1)];
  const below = first ? crossingsOfLine(legs, first, -puts).filter(({ price }) => price <= first.price) : [];
  const above = last ? crossingsOfLine(legs, last, calls).filter(({ price }) => price > last.price) : [];
  return {
    payoffs: curve.filter(({ price }) => price % 10 === 0),
    maxProfit: curve.reduce((most, { profit }) => Math.max(most, profit), Number.NEGATIVE_INFINITY),
    maxLoss: curve.reduce((least, { profit }) => Math.min(least, profit), 0),
    breakevenPoints: [...below, ...crossingsOf(curve), ...above],
    hasUnlimitedLoss: calls < 0 || puts < 0,
    hasUnlimitedProfit: calls > 0 || puts > 0,
    priceRange,
  };
};
