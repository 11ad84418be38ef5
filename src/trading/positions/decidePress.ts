import { type CopyTerms, multiplierOf, symbolAtPrimary } from '../../execution';
import { readSymbol, roundToLot, type Side, type TradingSymbol } from '../../model';

/** A key or a button pressed on a row, in the options and units of the account that is shown. */
export interface Press {
  side: Side;
  tradingSymbol: TradingSymbol;
  /** The option to which the press moves the position; absent when it moves none. */
  target?: TradingSymbol;
  units: number;
  /** Units that the row has for the press to close; 0 when the press opens more. */
  held: number;
}

/** What `decidePress` has to know of a family account and of the primary. */
export interface FamilyPlace {
  terms: CopyTerms;
  /** Units that the primary can close of the option that the account copies. Absent while nobody knows. */
  heldByPrimary?: number;
  /** Units that orders for all accounts can close, if the row shows more: with "Day Wise" also what was carried. */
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
  /** Units that the shown account gets. */
  unitsHere: number;
  /** A further exit at the shown account alone, if the press closes its whole row and the copy leaves some of it. */
  beside?: PressedOrder;
}

/**
 * Decides what a press on a family account's row orders. That account gets what was typed, as nearly as whole lots
 * allow. All accounts copy the primary, so the order is sized for the primary: the shown account's copy of it is what
 * was typed.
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

  // No account gets a copy of less than a lot.
  const copyOf = (ordered: number) =>
    ordered * multiplier < size ? 0 : Math.min(toLots(rounding, ordered * multiplier), most);
  const more = toLots('upper', units / multiplier);
  const less = toLots('lower', units / multiplier);
  const share = copyOf(more) > units && copyOf(less) > 0 ? less : more;
  const unitsHere = copyOf(share);
  // The primary's last exit of an option closes all that each account holds, also what is beyond its copy.
  if (isExit && share >= heldByPrimary && unitsHere < held) return alone;
  // An exit of the whole row also closes all at the primary, unless the rest there is enough for another copy.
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
