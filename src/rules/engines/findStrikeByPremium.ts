import { readQuote } from '../../marketdata';
import { BrokersAlias, type OptionType, optionSymbol } from '../../model';
import { getExchangeId } from '../../model/page';
import type { SelectedContract } from './selectedContract';

const SCAN = { strikes: 3, tries: 60 };
const BRACKET = { strikes: 10, tries: 10 };

interface Search {
  premium: number;
  /** One strike further out of the money, in points: upward for a call, downward for a put. */
  outward: number;
  /** 0 for a strike without a price. */
  priceOf: (strike: number) => Promise<number>;
}

/** Walks into the money until an option costs more than the premium, or has no price. */
const scanStrikeAbovePremium = async ({ premium, outward, priceOf }: Search, atm: number) => {
  for (let tries = 1, strike = atm; ; tries++, strike -= SCAN.strikes * outward) {
    const price = await priceOf(strike);
    if (price > premium) return strike;
    if (price === 0 || tries === SCAN.tries) return strike + outward;
  }
};

/** Two strikes, the lower first, of which the outer one costs less than the premium. */
const findBracket = async ({ premium, outward, priceOf }: Search, start: number) => {
  for (let tries = 0; tries < BRACKET.tries; tries++) {
    const inner = start + tries * BRACKET.strikes * outward;
    const outer = inner + BRACKET.strikes * outward;
    if ((await priceOf(outer)) < premium) return [Math.min(inner, outer), Math.max(inner, outer)] as const;
  }
  return undefined;
};

const searchStrikeByPremium = async (search: Search, start: number): Promise<number> => {
  const bracket = await findBracket(search, start);
  if (!bracket) return 0;
  const { premium, outward, priceOf } = search;
  const interval = Math.abs(outward);
  let [low, high] = bracket;
  let best = 0;
  let price = 0;
  while (low <= high) {
    const middle = Math.floor((low + high) / (2 * interval)) * interval;
    price = await priceOf(middle);
    const isCheap = price < premium;
    if (isCheap) best = middle;
    if (isCheap === outward > 0) high = middle - interval;
    else low = middle + interval;
  }
  return price === 0 ? best + outward : best;
};

const quoteOfStrike = async (contract: SelectedContract, type: OptionType, strike: number) => {
  const { cache, brokerKind, fetchQuote } = contract;
  const id = await getExchangeId(optionSymbol(contract, type, strike), brokerKind);
  if (!id) return 0;
  // An XTS server sends only the prices that were subscribed.
  if (!readQuote(cache, id) && brokerKind === BrokersAlias.XTS) await fetchQuote(Number(id));
  return readQuote(cache, id) ?? 0;
};

/**
 * The strike nearest the money whose last price is below the premium; 0 when there is none. Rejects when a request
 * for a price fails.
 */
export const findStrikeByPremium = async (
  premium: string | number,
  type: OptionType,
  contract: SelectedContract,
): Promise<number> => {
  const search: Search = {
    premium: Number.parseFloat(String(premium)),
    outward: type === 'CE' ? contract.interval : -contract.interval,
    priceOf: (strike) => quoteOfStrike(contract, type, strike),
  };
  if (!(search.premium > 0)) return 0;
  return searchStrikeByPremium(search, await scanStrikeAbovePremium(search, contract.atmStrike));
};
