/** Whole lots of one largest order, and the multiplier that gives them. */
export interface LotsBreakdown {
  lots: number;
  qty: number;
  multiplier: number;
}

interface Figures {
  primaryMargin: number;
  secondaryMargin: number;
  lotSize: number;
  freezeQty: number;
}

const none: LotsBreakdown = { lots: 0, qty: 0, multiplier: 0 };

/** The family account's share of the primary's largest order, and the whole lots on either side of it. */
export const multiplierBreakdown = ({ primaryMargin, secondaryMargin, lotSize, freezeQty }: Figures) => {
  const ratio = primaryMargin > 0 ? secondaryMargin / primaryMargin : 0;
  if (!(primaryMargin > 0 && lotSize > 0 && freezeQty > 0)) {
    return { ratio, theoreticalQty: 0, lower: none, upper: none };
  }
  // Divided last: a ratio rounded first could make 7 lots out as 7.000000000000001.
  const fittingLots = (freezeQty * secondaryMargin) / (primaryMargin * lotSize);
  const of = (lots: number): LotsBreakdown => ({
    lots,
    qty: lots * lotSize,
    multiplier: (lots * lotSize) / freezeQty,
  });
  return {
    ratio,
    theoreticalQty: (freezeQty * secondaryMargin) / primaryMargin,
    lower: of(Math.floor(fittingLots)),
    upper: of(Math.ceil(fittingLots)),
  };
};
