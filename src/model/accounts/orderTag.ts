/**
 * Every order carries a tag that tells who placed it and why: words separated by single blanks, the first of
 * them "PV" for an order of this program. Brokers hand it back with each order and trade.
 *
 *     PV                  an order
 *     PV PC 24500         an order of a price-check rule (PA: price-action); when it fills, strike 24500 is sold
 *     PV SL               a stop-loss order held at the broker
 *     PV SLA2             a held stop-loss order; when it fills, the strike two intervals away is traded (C: closer)
 *     PV R1, PV PC 24500 R1    the first re-placement of a failed order
 */
export const ORDER_TAG = 'PV';

export type PriceRuleCode = 'PC' | 'PA';
export type StopLossCode = 'SL' | `SL${'A' | 'C'}${1 | 2 | 3}`;

interface OrderTag {
  /** False for an order from outside the program. */
  isOwn: boolean;
  isStopLoss: boolean;
  priceRule?: { code: PriceRuleCode; strike: number };
  /** Strike to trade when a stop-loss order fills, in intervals: away from the money when positive. */
  shift?: number;
  /** How often the order has been placed again. */
  retries: number;
}

export const readOrderTag = (tag: string | null | undefined): OrderTag => {
  const words = (tag ?? '').split(' ');
  const [first, code = '', strike] = words;
  const [, direction, steps] = code.match(/^SL([AC])([123])$/) ?? [];
  const [, retries] = words.at(-1)?.match(/^R(\d+)/) ?? [];
  return {
    isOwn: first === ORDER_TAG,
    isStopLoss: code.startsWith('SL'),
    ...((code === 'PC' || code === 'PA') && { priceRule: { code, strike: Number(strike) } }),
    ...(steps && { shift: direction === 'A' ? Number(steps) : -Number(steps) }),
    retries: Number(retries ?? 0),
  };
};

export const priceRuleTag = (code: PriceRuleCode, strike: number | string): string =>
  `${ORDER_TAG} ${code} ${strike}`;

/** The tag under which a failed order is placed once more. */
export const nextRetryTag = (tag: string | null | undefined): string => {
  const { priceRule, retries } = readOrderTag(tag);
  const base = priceRule ? priceRuleTag(priceRule.code, priceRule.strike) : ORDER_TAG;
  return `${base} R${retries + 1}`;
};

/** The tag with its second word replaced by the stop-loss code. */
export const withStopLossTag = (tag: string | null | undefined, code: StopLossCode = 'SL'): string => {
  const [first = ORDER_TAG, , ...others] = (tag ?? '').split(/\s+/).filter(Boolean);
  return [first, code, ...others].join(' ');
};

const LONGEST_TAG = 20;

/** Shortens a tag to the 20 characters that brokers keep. The words in the middle are dropped first. */
export const shortenOrderTag = (tag: string | null | undefined): string => {
  if (!tag || tag.length < LONGEST_TAG) return tag ?? '';
  const [first = '', , third = '', fourth = ''] = tag.split(' ');
  const shortened = [
    [first, third, fourth],
    [third, fourth],
  ].map((words) => words.join(' ').trim());
  return shortened.find((text) => text.length <= LONGEST_TAG) ?? tag.slice(0, LONGEST_TAG);
};
