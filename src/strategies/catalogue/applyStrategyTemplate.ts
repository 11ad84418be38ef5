import type { CustomOrderLeg } from '../../execution';
import { InstrumentIntervals, parseExpiryDate } from '../../model';
import type { LegContract } from '../records';
import { parseStrikeOffset, STRATEGY_TEMPLATES } from './templates';

const USUAL_INTERVAL = 50;
const CALENDARS = ['long_calendar_with_calls', 'long_calendar_with_puts'];

/** The listed strike nearest to the offset, the lower one of two. Without an ATM strike, it counts from mid-list. */
export const resolveTemplateStrike = (
  strikeOffset: string,
  atm: number,
  interval: number | undefined,
  listedStrikes: readonly number[],
): string => {
  const step = Number(interval) || USUAL_INTERVAL;
  const middle = listedStrikes[Math.floor(listedStrikes.length / 2)] ?? 0;
  const base = atm > 0 ? Math.round(atm / step) * step : middle;
  const target = base + parseStrikeOffset(strikeOffset) * step;
  const distance = (strike: number) => Math.abs(strike - target);
  const [nearest = target] = listedStrikes.toSorted((one, other) => distance(one) - distance(other));
  return String(nearest);
};

/**
 * The expiry of a leg: the earliest one, whichever the header shows. A calendar's far leg takes the last expiry of the
 * first month that has a later one.
 */
export const resolveLegExpiry = (
  legIndex: number,
  strategyId: string,
  expiries: readonly string[],
): string | undefined => {
  const [near, ...later] = expiries
    .flatMap((expiry) => {
      const date = parseExpiryDate(expiry);
      return date ? [{ expiry, time: date.getTime(), month: date.getFullYear() * 12 + date.getMonth() }] : [];
    })
    .sort((one, other) => one.time - other.time);
  if (!near) return expiries[0];
  if (legIndex === 0 || !CALENDARS.includes(strategyId)) return near.expiry;
  const next = later.find(({ time }) => time > near.time);
  return (later.findLast(({ month }) => month === next?.month) ?? near).expiry;
};

/** The legs of a strategy, laid out around the ATM strike. */
export const applyStrategyTemplate = (
  strategyId: string,
  atm: number,
  {
    underlying,
    expiry,
    expiries,
    strikes,
  }: Pick<LegContract, 'underlying' | 'expiry' | 'expiries' | 'strikes'>,
): CustomOrderLeg[] =>
  (STRATEGY_TEMPLATES[strategyId] ?? []).map(({ action, type, lots, strikeOffset }, place) => ({
    type: action === 'B' ? 'Buy' : 'Sell',
    strike: resolveTemplateStrike(strikeOffset, atm, InstrumentIntervals[underlying], strikes),
    derivativeType: type === 'P' ? 'PE' : 'CE',
    orderType: 'Market',
    limitPrice: '',
    instrumentId: '',
    multiplier: lots,
    expiry: resolveLegExpiry(place, strategyId, expiries) || expiry,
  }));
