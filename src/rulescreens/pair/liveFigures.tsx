import { useAtmValues } from '../../marketdata/page';
import type { PairRule } from '../../rules';
import { computePairDiffValue } from '../../rules/page';

/** Figures that follow the prices by themselves, so that the fields around them are not drawn again with every tick. */

export const StraddleValue = ({ index }: { index: string }) => (
  <b>{(useAtmValues().data?.[index]?.atmValue ?? 0).toFixed(2)}</b>
);

export const Difference = ({ rule, unknown }: { rule: PairRule; unknown: string }) => {
  const difference = computePairDiffValue(rule, useAtmValues().data ?? {});
  return difference ? difference.toFixed(2) : unknown;
};
