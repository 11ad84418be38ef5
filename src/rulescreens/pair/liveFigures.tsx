import { useAtmValues } from '../../marketdata/page';
import type { PairRule } from '../../rules';
import { computePairDiffValue } from '../../rules/page';

/** These follow the prices by themselves: the fields around them are not drawn again with every tick. */

export const StraddleValue = ({ index }: { index: string }) => (
  <b>{(useAtmValues().data?.[index]?.atmValue ?? 0).toFixed(2)}</b>
);

export const Difference = ({ rule, unknown }: { rule: PairRule; unknown: string }) => {
  const difference = computePairDiffValue(rule, useAtmValues().data ?? {});
  return difference ? difference.toFixed(2) : unknown;
};
