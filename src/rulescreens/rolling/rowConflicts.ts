import { ROLLING_OPTIONS, type RollingRuleRow, type RuleDescription } from '../../rules';
import { isBandRow } from '../../rules/page';
import { coveredTypes, ofUnderlying } from './rollingRows';

/** What the other rows of the rolling form leave a row to choose. */

export interface RowPlace {
  row: RollingRuleRow;
  others: readonly RollingRuleRow[];
  /** The selected underlying, which counts for a row without its own. */
  selected: string;
}

const othersOf = ({ row, others, selected }: RowPlace, underlying = row.istrumentName || selected) =>
  others.filter(({ istrumentName }) => (istrumentName || selected) === underlying);

const overlaps = (one: string | undefined, other: string | undefined): boolean =>
  one === 'All' || other === 'All' || one === other;

const onSameSide = (row: RollingRuleRow, others: readonly RollingRuleRow[]) =>
  others.filter(({ transType }) => !transType || overlaps(transType, row.transType ?? 'Sell'));

const isHalfInterval = ({ selectedRollingOption }: RollingRuleRow) =>
  selectedRollingOption === ROLLING_OPTIONS.HALF_INTERVAL;

/** Whether no straddle or strangle can be chosen: beside a rule for all positions, they would be rolled twice. */
export const areBandTypesOff = ({ others }: RowPlace): boolean => !others.every(isBandRow);

const isUnderlyingRefused = (place: RowPlace, underlying: string): boolean => {
  const others = othersOf(place, underlying);
  if (others.length > 0 && [place.row, ...others].some(isHalfInterval)) return true;
  return coveredTypes(onSameSide(place.row, others)).both;
};

export const isUnderlyingOff = (place: RowPlace, underlying: string): boolean =>
  isUnderlyingRefused(place, underlying) ||
  onSameSide(place.row, othersOf(place, underlying)).some(({ derivativeType }) => derivativeType === 'All');

export const isDerivativeOff = (place: RowPlace, type: string): boolean =>
  onSameSide(place.row, othersOf(place)).some(({ derivativeType }) => overlaps(derivativeType, type));

export const isSideOff = (place: RowPlace, side: string): boolean =>
  othersOf(place).some(
    ({ derivativeType, transType }) =>
      overlaps(derivativeType, place.row.derivativeType) && overlaps(transType, side),
  );

interface Held {
  descriptions: readonly RuleDescription[];
  /** The strikes at which a call and a put are sold. */
  straddles: readonly string[];
}

/** The warning with which a choice is refused; nothing when the choice is allowed. */
export const refusalOf = (
  place: RowPlace,
  change: Partial<RollingRuleRow>,
  { descriptions, straddles }: Held,
): string | undefined => {
  const present = (what: string) => `Rule is already present for ${what}`;
  const underlying = place.row.istrumentName || place.selected;
  const { istrumentName, derivativeType, transType, roundoff } = change;
  if (istrumentName && isUnderlyingRefused(place, istrumentName)) return present(istrumentName);
  if (derivativeType && isDerivativeOff(place, derivativeType))
    return present(`${underlying} ${derivativeType}`);
  if (transType && isSideOff(place, transType)) return present(underlying);
  if (roundoff && othersOf(place).some((other) => other.roundoff === roundoff)) {
    return present(`${underlying} ${roundoff}`);
  }
  const strangleStrike = change.ceRollingStrangleStrike ?? change.peRollingStrangleStrike;
  const strike = change.rollingStraddleStrike ?? strangleStrike;
  if (strike && descriptions.some((line) => line.strike.includes(strike))) return present(strike);
  return strangleStrike && straddles.includes(strangleStrike)
    ? 'You cannot select straddle strike'
    : undefined;
};

/** The option type that is still free, if the other rows cover just one. */
const leftOver = (others: readonly RollingRuleRow[]) => {
  const { CE, PE } = coveredTypes(others);
  return CE === PE ? undefined : CE ? 'PE' : 'CE';
};

/** The row after a change, with the other fields that depend on it. */
export const updateRollingRuleField = (place: RowPlace, change: Partial<RollingRuleRow>): RollingRuleRow => {
  const row = { ...place.row, ...change };
  if (change.istrumentName) {
    const free = leftOver(onSameSide(row, othersOf(place, change.istrumentName)));
    return { ...row, ...ofUnderlying(change.istrumentName), derivativeType: free ?? row.derivativeType };
  }
  if (!change.selectedRollingOption) return row;
  return {
    ...row,
    isSynth: 'Synthetic',
    ...(isHalfInterval(row) && { roundoff: 'ATM Strike' }),
    ...(row.selectedRollingOption === ROLLING_OPTIONS.ALL && {
      derivativeType: leftOver(othersOf(place)) ?? 'All',
    }),
  };
};
