import { type OptionType, type PositionsStoryRow, readSymbol } from '../../../model';
import type { Direction } from '../../../orderupdates';
import type { StraddleRule, StrangleRule, StrikeKey } from '../../records';
import {
  intervalOf,
  isSelected,
  isShort,
  readStrikeKey,
  type Selection,
  strikeKeyOf,
} from '../heldPositions';

/** A straddle rule and a strangle rule differ in their strikes alone. */
export type BandRule = StraddleRule | StrangleRule;

export const bandKinds = ['Straddle', 'Strangle'] as const;
export type BandKind = (typeof bandKinds)[number];

/** Identifies the rule among the others of its list, and its line among the active rules. */
export const bandKeyOf = (rule: BandRule): string =>
  'strike' in rule ? rule.strike : `${rule.ceStrike}-${rule.peStrike}`;

/** The name under which the rule's roll is placed, and which notices show. */
export const rollNameOf = (kind: BandKind, rule: BandRule): string => `${kind} ${bandKeyOf(rule)}`;

export const strikesOf = (rule: BandRule): Record<OptionType, StrikeKey> =>
  'strike' in rule ? { CE: rule.strike, PE: rule.strike } : { CE: rule.ceStrike, PE: rule.peStrike };

/** Whether an option, of whatever expiry, lies at the rule's strikes. */
export const isLegOf = (rule: BandRule, tradingSymbol: string): boolean => {
  const { underlying, type, strike } = readSymbol(tradingSymbol);
  return type !== undefined && strikesOf(rule)[type] === strikeKeyOf(strike, underlying);
};

/** The positions at the rule's strikes, open or closed. */
const legsOf = (rule: BandRule, rows: readonly PositionsStoryRow[]): PositionsStoryRow[] =>
  rows.filter(({ tradingSymbol }) => isLegOf(rule, tradingSymbol));

export const priceTypeOf = ({ isSynth }: { isSynth: boolean }) => (isSynth ? 'Synthetic' : 'Spot');

type Band = Pick<BandRule, 'upperBound' | 'lowerBound' | 'isSynth'>;

export const describeBand = (band: Band): string => {
  const price = `the ${priceTypeOf(band)} price`;
  return `is moved up if ${price} goes above ${band.upperBound} and down if ${price} goes below ${band.lowerBound}`;
};

export const describeBandRule = (rule: BandRule): string =>
  `Your ${'strike' in rule ? 'straddle' : 'strangle'} ${bandKeyOf(rule)} ${describeBand(rule)}`;

/** Which way the price has left the band; nothing while it is inside or unknown. */
export const breakOf = (band: Band, price: number | undefined): Direction | undefined => {
  if (!price) return undefined;
  return price > band.upperBound ? 'UP' : price < band.lowerBound ? 'DOWN' : undefined;
};

export const brokenBound = (band: Band, direction: Direction): number =>
  direction === 'UP' ? band.upperBound : band.lowerBound;

/** The armed rule that follows a roll: its strikes are shifted, its band lies round the broken bound. */
export const rolledRule = (rule: BandRule, direction: Direction): BandRule => {
  const { CE, PE } = strikesOf(rule);
  const { underlying } = readStrikeKey(CE);
  const nextInterval = rule.nextInterval || intervalOf(underlying);
  const shiftingPoints = rule.shiftingPoints || nextInterval;
  const shifted = (key: StrikeKey) =>
    strikeKeyOf(
      Number(readStrikeKey(key).strike) + (direction === 'UP' ? 1 : -1) * shiftingPoints,
      underlying,
    );
  const centre = brokenBound(rule, direction);
  const band = { upperBound: centre + nextInterval, lowerBound: centre - nextInterval };
  // The contract is filled in anew: the legs have been rolled in the selected contract, which may be a later one.
  const values = { ...band, isSynth: rule.isSynth, nextInterval, shiftingPoints, contract: undefined };
  return 'strike' in rule
    ? { ...rule, ...values, strike: shifted(CE), isApplied: false }
    : { ...values, ceStrike: shifted(CE), peStrike: shifted(PE), currentAtm: centre };
};

/** The open positions that the rule can move, of every expiry: sold ones for a straddle, any for a strangle. */
export const openLegsOf = (rule: BandRule, rows: readonly PositionsStoryRow[]): PositionsStoryRow[] =>
  legsOf(rule, rows).filter((row) => ('strike' in rule ? isShort(row) : row.netQuantity !== 0));

const areBoth = (legs: readonly PositionsStoryRow[]): boolean =>
  new Set(legs.map(({ derivativeType }) => derivativeType)).size === 2;

/** Whether both legs are there, in the selected contract if one is given. */
export const areLegsOpen = (rule: BandRule, rows: readonly PositionsStoryRow[], selection?: Selection) =>
  areBoth(openLegsOf(rule, rows).filter((row) => !selection || isSelected(row, selection)));

/** Whether a leg of the rule has been closed. */
export const hasFlatLeg = (rule: BandRule, rows: readonly PositionsStoryRow[]): boolean =>
  legsOf(rule, rows).some(({ netQuantity }) => netQuantity === 0);
