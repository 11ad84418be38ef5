import type { SlTargetQtyCode } from '../orderupdates';

const shares: Record<string, number> = { '1': 1, '9/10': 0.9, '3/4': 0.75, '1/2': 0.5, '1/4': 0.25 };

/** The two words of a quantity code; a missing one reads as "1" or "E". */
export const readQtyCode = (
  code: SlTargetQtyCode | null | undefined,
): { fraction: string; action: string } => {
  const [fraction, action] = (code ?? '').split(' ');
  return { fraction: fraction || '1', action: action || 'E' };
};

/** How many strikes an action moves a position by: "Away2" is 2, "Close1" is -1; nothing for any other. */
export const strikesAway = (action: string): number | undefined => {
  const [, direction, steps] = action.match(/^(Away|Close)([123])$/) ?? [];
  if (!steps) return undefined;
  return direction === 'Away' ? Number(steps) : -Number(steps);
};

export interface QuantitySizes {
  lotSize: number;
  /** The default order quantity, which "M" stands for. */
  orderQuantity: number;
  toWholeLots: (quantity: number, lotSize: number) => number;
}

/** The quantity, in whole lots, that a code trades of a position. Only an addition may be larger than the position. */
export const quantityOf = (
  code: SlTargetQtyCode | null | undefined,
  positionSize: number,
  { lotSize, orderQuantity, toWholeLots }: QuantitySizes,
): number => {
  const { fraction, action } = readQtyCode(code);
  const units = fraction === 'M' ? orderQuantity : Math.abs(Number(fraction)) || positionSize;
  const share = shares[fraction];
  const wanted = share === undefined ? units : positionSize * share;
  if (action === 'A') return toWholeLots(wanted, lotSize);
  const quantity = toWholeLots(Math.min(wanted, positionSize), lotSize);
  return quantity <= positionSize ? quantity : Math.floor(positionSize / lotSize) * lotSize;
};
