import type { getOpenOptionPositions, OpenOption, PriceRuleRow } from '../../model';
import type { RuleDescription } from '../../rules';
import { storedStrikesOf, strikeKeyOf } from '../../rules/page';

/** The shorts from which a difference row chooses, and their underlying. */
export type RowShorts = ReturnType<typeof getOpenOptionPositions> & { underlying: string };

/** The warning with which the choice of a strike is refused; nothing when the choice is allowed. */
export const strikeRefusal = (
  row: PriceRuleRow,
  { ceStrike, peStrike }: Partial<PriceRuleRow>,
  rows: readonly PriceRuleRow[],
  descriptions: readonly RuleDescription[],
): string | undefined => {
  const value = ceStrike ?? peStrike;
  if (!value) return undefined;
  const [name, own] = ceStrike
    ? (['ceStrike', row.oldCeStrike] as const)
    : (['peStrike', row.oldPeStrike] as const);
  const isNamed = ({ strike }: RuleDescription) =>
    ceStrike ? strike.startsWith(value) : strike.endsWith(value);
  if (value !== own && descriptions.some(isNamed)) return `Rule is already present for ${value}`;
  return rows.some((each) => each[name] === value) ? 'Rule is already selected' : undefined;
};

const idAt = (legs: readonly OpenOption[], key: string) =>
  legs.find((leg) => strikeKeyOf(leg.strikePrice, leg.instrumentName) === key)?.instrumentId ?? 0;

/** The row after a change. A stored row remembers its old strikes, by which its rule is found. */
export const handlePriceRuleChange = (
  row: PriceRuleRow,
  change: Partial<PriceRuleRow>,
  shorts: RowShorts,
): PriceRuleRow => {
  const stored = storedStrikesOf(row);
  const old = row.isDisabled && { oldCeStrike: stored.ceStrike || '0', oldPeStrike: stored.peStrike || '0' };
  const next = { ...row, ...old, ...change };
  if (!change.ceStrike && !change.peStrike) return next;
  return {
    ...next,
    ceInstrumentId: idAt(shorts.cePositions, next.ceStrike),
    peInstrumentId: idAt(shorts.pePositions, next.peStrike),
    instrumentName: shorts.underlying,
  };
};
