import { type CopyTerms, multiplierOf, symbolAtPrimary } from '../../execution';
import { readSymbol, roundToLot, type Side, type TradingSymbol } from '../../model';

/** A key or a button on a row, in the terms of the account that is shown. */
export interface Press {
  side: Side;
  tradingSymbol: TradingSymbol;
  /** Where the position is to move, if that is what it does. */
  target?: TradingSymbol;
  units: number;
  /** What the row has for it to close, in units: nothing where it opens more. */
  held: number;
}

/** What counts of a family account's place in the family. */
export interface FamilyPlace {
  terms: CopyTerms;
  /** What the primary has to close of the option that the account copies, in units. Absent where nobody knows. */
  heldByPrimary?: number;
  /** What copies can close at the account, in units, where its row shows more: with "Day Wise" also what it has carried. */
  heldForCopies?: number;
}

export interface Lots {
  size: number;
  rounding: 'upper' | 'lower';
}

/** What is ordered for a press: at the primary, for all accounts to copy, or at the shown account alone. */
export interface PressedOrder extends Pick<Press, 'side' | 'tradingSymbol' | 'target' | 'units'> {
  isExit: boolean;
  isAlone: boolean;
  /** What the shown account gets of it. */
  unitsHere: number;
  /** Its own exit, where all that its row shows is to be closed and a copy leaves some of it. */
  beside?: PressedOrder;
}

/**
 * What is typed on a family account's row is what that account gets, as near as whole lots allow. The keys trade at all accounts,
 * and these copy the primary: so that is ordered there of which the shown account's copy is what was typed.
 */
export const decidePress = (
  { held, ...press }: Press,
  { terms, heldByPrimary = Number.POSITIVE_INFINITY, heldForCopies = held }: FamilyPlace,
  { size, rounding }: Lots,
): PressedOrder => {
  const multiplier = multiplierOf(terms, readSymbol(press.tradingSymbol).underlying);
  const isExit = held > 0;
  const most = isExit ? held : Number.POSITIVE_INFINITY;
  const toLots = (mode: Lots['rounding'], quantity: number) =>
    quantity > 0 ? roundToLot(mode, quantity, size) : 0;
  const units = Math.min(toLots(rounding, press.units), most);
  const alone = { ...press, isExit, isAlone: true, units, unitsHere: units };
  if (isExit && (!multiplier || !heldByPrimary)) return alone;

  // A copy of less than a lot is none.
  const copyOf = (ordered: number) =>
    ordered * multiplier < size ? 0 : Math.min(toLots(rounding, ordered * multiplier), most);
  const more = toLots('upper', units / multiplier);
  const less = toLots('lower', units / multiplier);
  const share = copyOf(more) > units && copyOf(less) > 0 ? less : more;
  const unitsHere = copyOf(share);
  // The primary's last exit takes all of an account, also what that holds beyond its copy.
  if (isExit && share >= heldByPrimary && unitsHere < held) return alone;
  // All of it is all at the primary, too, unless that holds enough beyond it for another copy.
  const isLast = isExit && unitsHere === held && (heldByPrimary - share) * multiplier < size;
  const isBeyondCopies = isExit && unitsHere > heldForCopies;
  const beside = isBeyondCopies && unitsHere === held && !press.target ? alone : undefined;
  return {
    ...press,
    tradingSymbol: symbolAtPrimary(terms, press.tradingSymbol),
    target: press.target && symbolAtPrimary(terms, press.target),
    isExit,
    isAlone: false,
    units: isLast ? heldByPrimary : share,
    unitsHere: isBeyondCopies && !beside ? heldForCopies : unitsHere,
    beside,
  };
};
