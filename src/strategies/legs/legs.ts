import type { CustomOrderLeg } from '../../execution';
import { optionSymbol, type TradingSymbol } from '../../model';
import type { LegContract, LegScreen } from '../records';

const NO_STRIKE = 'Please Select a strike!';
const NO_PRICE = 'Limit Price/Market Protection is required';
const WIDE_PROTECTION = 'Market Protection % should be lesser or equal to 50.';

export const defaultLeg = (expiry: string): CustomOrderLeg => ({
  type: 'Sell',
  strike: '',
  derivativeType: 'CE',
  orderType: 'Market',
  limitPrice: '',
  instrumentId: 0,
  multiplier: 1,
  expiry,
});

export const legSymbol = (
  underlying: string,
  { expiry, derivativeType, strike }: Pick<CustomOrderLeg, 'expiry' | 'derivativeType' | 'strike'>,
): TradingSymbol => optionSymbol({ underlying, expiry }, derivativeType, strike);

/** Looks up the ids of the legs' options anew, so that no id outlives an edit, a contract or a feed. */
export const withIds = (
  legs: readonly CustomOrderLeg[],
  { underlying, idOf }: LegContract,
): CustomOrderLeg[] => legs.map((leg) => ({ ...leg, instrumentId: idOf(legSymbol(underlying, leg)) }));

/** Whether a market protection is too wide. A price of 120 rupees, taken for 120 %, would sell at any price. */
const isWide = ({ orderType, limitPrice }: CustomOrderLeg): boolean =>
  orderType === 'Market Protection' && Number(limitPrice) > 50;

/** A leg after an edit, with the messages about what is wrong with it. */
export const updateCustomOrderLeg = (
  leg: CustomOrderLeg,
  change: Partial<CustomOrderLeg>,
): CustomOrderLeg => {
  const edited = { ...leg, ...change };
  const limitPrice = (edited.orderType !== 'Market' && edited.limitPrice) || '';
  return {
    ...edited,
    limitPrice,
    limitError: isWide({ ...edited, limitPrice }) ? WIDE_PROTECTION : '',
    strikeError: edited.strike ? '' : NO_STRIKE,
  };
};

/** Whether two lists would place the same orders. */
export const areSameLegs = (some: readonly CustomOrderLeg[], others: readonly CustomOrderLeg[]): boolean => {
  const orderOf = (leg: CustomOrderLeg) =>
    [
      leg.type,
      leg.expiry,
      leg.strike,
      leg.derivativeType,
      leg.orderType,
      leg.limitPrice,
      leg.multiplier,
    ].join();
  return some.map(orderOf).join() === others.map(orderOf).join();
};

interface LegCheck {
  hasValidationError: boolean;
  /** The legs with what is wrong with them; earlier messages stay. */
  updatedOrders: CustomOrderLeg[];
}

const check = (
  legs: readonly CustomOrderLeg[],
  faultsOf: (leg: CustomOrderLeg) => Pick<CustomOrderLeg, 'strikeError' | 'limitError'>,
): LegCheck => {
  const faults = legs.map(faultsOf);
  return {
    hasValidationError: faults.some(({ strikeError, limitError }) => strikeError || limitError),
    updatedOrders: legs.map((leg, place) => ({ ...leg, ...faults[place] })),
  };
};

const isOpposite = (one: CustomOrderLeg, other: CustomOrderLeg): boolean =>
  one.type !== other.type && legSymbol('', one) === legSymbol('', other);

/** The check before placing. Where no strikes are listed, a strategy may go out but a custom order may not. */
export const validateCustomOrderLegs = (
  legs: readonly CustomOrderLeg[],
  { strikes, strikesOf }: Pick<LegContract, 'strikes' | 'strikesOf'>,
  screen: LegScreen,
): LegCheck & { hasOppositeLegs: boolean } => {
  const isListed = ({ strike, expiry }: CustomOrderLeg) =>
    (strikes.length > 0 || screen === 'prebuilt') &&
    [strikes, strikesOf(expiry)].every((listed) => listed.length === 0 || listed.includes(Number(strike)));
  const { hasValidationError, updatedOrders } = check(legs, (leg) => ({
    ...(!isListed(leg) && { strikeError: NO_STRIKE }),
    ...(!leg.limitPrice && leg.orderType !== 'Market' && { limitError: NO_PRICE }),
    ...(isWide(leg) && { limitError: WIDE_PROTECTION }),
  }));
  const hasOppositeLegs = legs.some((leg) => legs.some((other) => isOpposite(leg, other)));
  return { hasValidationError: hasValidationError || hasOppositeLegs, updatedOrders, hasOppositeLegs };
};

/** The check before drawing: a leg without a strike has no payoff. */
export const validatePayoffLegs = (legs: readonly CustomOrderLeg[]): LegCheck =>
  check(legs, ({ strike }) => (Number(strike) > 0 ? {} : { strikeError: NO_STRIKE }));
