import { readQuote } from '../../../marketdata';
import type { PositionsStoryRow, PriceRuleRow } from '../../../model';
import { PRICE_OPTIONS } from '../../records';
import { parseRangeCheckOffset } from '../../strikeLabels';
import { selectedShorts, selectionOf } from '../heldPositions';
import type { PriceBook } from './differenceBook';
import { centreOf } from './priceBook';
import { rangeCheckStrike } from './rangeCheck';

type Market = Pick<PriceBook, 'cache' | 'positions'>;

const nameOf = ({ strikePrice, derivativeType }: PositionsStoryRow) => `${strikePrice} ${derivativeType}`;

/** Why a check or an action would move this short at once. */
const priceRefusal = (row: PriceRuleRow, short: PositionsStoryRow, { cache }: Market): string | undefined => {
  const price = readQuote(cache, short.instrumentId);
  if (!price) return undefined;
  const [field, typed] = short.derivativeType === 'CE' ? ['Call', row.upperBound] : ['Put', row.lowerBound];
  const present = `current LTP ${price.toFixed(2)} of ${nameOf(short)}`;
  if (row.selectedRollingOption === PRICE_OPTIONS.CHECK)
    return Number(typed) <= price ? `${field} value should be greater than ${present}` : undefined;
  const distance = Math.abs(price - centreOf(short, cache, false));
  return Number(typed) < distance
    ? `${field} value should be greater than ${distance.toFixed(2)}, the distance of ${present} from its entry`
    : undefined;
};

const rangeRefusal = (row: PriceRuleRow, short: PositionsStoryRow, { cache }: Market): string | undefined => {
  const { from = '', to = '' } = row;
  const { atmStrike } = selectionOf(cache);
  const range = { from: parseRangeCheckOffset(from), to: parseRangeCheckOffset(to) };
  const isReached = atmStrike > 0 && rangeCheckStrike(short, range, atmStrike) !== undefined;
  return isReached
    ? `${nameOf(short)} has reached ${from} already, the ATM strike is ${atmStrike}`
    : undefined;
};

/** Why a valid rule would act as soon as it is added, if it would. A difference rule is tested when it is stored. */
export const passedLevelRefusal = (row: PriceRuleRow, market: Market): string | undefined => {
  const { selectedRollingOption: option } = row;
  if (option === PRICE_OPTIONS.DIFFERENCE) return undefined;
  const refusalOf = option === PRICE_OPTIONS.RANGE_CHECK ? rangeRefusal : priceRefusal;
  for (const short of selectedShorts(market.positions, selectionOf(market.cache))) {
    const refusal = refusalOf(row, short, market);
    if (refusal) return refusal;
  }
  return undefined;
};
