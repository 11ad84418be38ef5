import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { feedIndexIds, readPresentQuote, readQuote } from '../../../marketdata';
import { AtmMove, isAtmOld, useContractQuote } from '../../../marketdata/page';
import { InstrumentIntervals, inPaise, perPage } from '../../../model';
import { useInstrumentStoreContext, useWhenChanged } from '../../../model/page';
import { mayRulesAct } from '../mayRulesAct';

const useAtmIds = () => {
  const { atmPrice, strikePriceMapper } = useInstrumentStoreContext();
  const [callId = 0, putId = 0] = ['CE', 'PE'].map((type) => strikePriceMapper.get(`${atmPrice}${type}`));
  return { callId, putId };
};

const premiumOf = (call?: number, put?: number): number => (call && put ? inPaise(call + put) : 0);

/** Call and put of the selected contract's ATM strike together; 0 while unknown. */
export const useAtmPremium = (): number => {
  const { callId, putId } = useAtmIds();
  return premiumOf(useContractQuote(callId).data, useContractQuote(putId).data);
};

/** Reads the ATM premium at the moment of asking, for components that need not be drawn at every price. */
export const useAtmPremiumNow = (): (() => number) => {
  const cache = useQueryClient();
  const { callId, putId } = useAtmIds();
  return () => premiumOf(readQuote(cache, callId), readQuote(cache, putId));
};

/** Whether the ATM strike on the page fits the present prices. After a jump of the prices it follows them late. */
const useIsAtmPresent = (): (() => boolean) => {
  const cache = useQueryClient();
  const { atmPrice, strikePriceMapper, thirdPartyBroker, instrumentName } = useInstrumentStoreContext();
  const interval = InstrumentIntervals[instrumentName] ?? 50;
  const nearest = (price: number) => Math.round(price / interval) * interval;
  return () => {
    const middle = nearest(readQuote(cache, feedIndexIds(thirdPartyBroker)[instrumentName] ?? 0) ?? 0);
    const [call, put] = ['CE', 'PE'].map((type) =>
      readPresentQuote(cache, strikePriceMapper.get(`${middle}${type}`) ?? 0),
    );
    return Boolean(call && put) && Math.abs(nearest(middle + call! - put!) - atmPrice) < interval / 2;
  };
};

/** Shared by everything on a page that compares the premium, so that all of it changes to a new ATM strike together. */
const moveOn = perPage(() => new AtmMove());

/** Call and put at the ATM strike by the present prices; 0 while unknown. */
const usePresentPremium = (): (() => number) => {
  const cache = useQueryClient();
  const { callId, putId } = useAtmIds();
  return () => premiumOf(readPresentQuote(cache, callId), readPresentQuote(cache, putId));
};

/** Whether the page may still have the ATM strike of before a wide gap. On other days no rule waits for this. */
export const useIsAtmOld = (): (() => boolean) => {
  const cache = useQueryClient();
  const { initialAtmPrice, thirdPartyBroker, instrumentName } = useInstrumentStoreContext();
  return () => {
    const spot = readQuote(cache, feedIndexIds(thirdPartyBroker)[instrumentName] ?? 0);
    return isAtmOld(initialAtmPrice, spot, instrumentName);
  };
};

/**
 * Whether the ATM strike has settled. If its options have no price, nobody waits longer than a second for it, or after a
 * wide gap as long as options take for their first trades.
 */
export const useHasAtmSettled = (): (() => boolean) => {
  const cache = useQueryClient();
  const { atmPrice } = useInstrumentStoreContext();
  const presentPremium = usePresentPremium();
  const isAtmPresent = useIsAtmPresent();
  const isOld = useIsAtmOld();
  return () => moveOn(cache).isOver(presentPremium() && isAtmPresent() ? atmPrice : undefined, isOld());
};

/** The premium that may be compared with a level now; 0 while it is unknown or the ATM strike moves. */
export const useSettledAtmPremium = (): (() => number) => {
  const presentPremium = usePresentPremium();
  const hasSettled = useHasAtmSettled();
  return () => (hasSettled() ? presentPremium() : 0);
};

const LOOK_AGAIN_MS = 250;

/**
 * Looks at every new ATM premium, and several times a second without one, since what was held back must not wait for a
 * price. Limits are looked at from the opening on, entries once the first prices of the day are there.
 */
export const useAtmWatch = (look: () => void, mayAct = mayRulesAct): void => {
  const lookNow = useEffectEvent(() => {
    if (mayAct()) look();
  });
  useWhenChanged([useAtmPremium()], () => lookNow());
  useEffect(() => {
    const timer = setInterval(() => lookNow(), LOOK_AGAIN_MS);
    return () => clearInterval(timer);
  }, []);
};
